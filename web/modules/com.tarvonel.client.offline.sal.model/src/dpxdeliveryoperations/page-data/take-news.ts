import type { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { withBothEnds } from "../../utils/data/fields/both-ends.ts";
import { changedValues, type RecordData } from "../../utils/data/writing/column-values.ts";
import type { StoredRow } from "../../utils/data/writing/compare-rows.ts";
import { shareDescribe } from "../../utils/meta-data/describes.ts";
import { getIdForTable } from "../../utils/meta-data/object-maps.ts";
import { knownRow, rememberRow } from "../../utils/records/row-as-read.ts";
import { currentIdOf } from "../../utils/sync-data/open-records.ts";
import { computedInLines } from "./computed-in-lines.ts";

/**
 * Updates an open page with what others have changed since it was read. Changes made on the page itself stay.
 * `computed` has the fields that formulas fill; for lines, by section.
 */
export async function takeNews(
  page: DPXDeliveryData,
  stored: DPXDeliveryData,
  computed: { details: Record<string, object> },
): Promise<void> {
  const [shown, latest] = [page.getRawValues(), stored.getRawValues()];
  await renew(shown, latest, computed);
  const removed = new Set(page.getDeletedRecords().map(({ id }) => currentIdOf(id)));
  const known = Object.values(shown.details ?? {}).flatMap(({ lines }) => lines);
  const computedIn = computedInLines(shown.details, computed.details);
  for (const [alias, { lines }] of Object.entries(shown.details ?? {})) {
    // the office has hidden these lines in the meantime, so none were read, but they still exist
    if (lines.length > 0 && !getIdForTable(lines[0]!.attributes?.type ?? "")) continue;
    const news = new Map(latest.details?.[alias]?.lines.map((line) => [currentIdOf(line.Id!), line]));
    for (const line of [...lines]) {
      const id = currentIdOf(line.Id ?? "");
      if (!(await renew(line, news.get(id), computedIn.get(line)))) lines.splice(lines.indexOf(line), 1);
      news.delete(id);
    }
    for (const [id, line] of news) {
      // a page that creates lines from others has just created them once more
      if (removed.has(id) || !knownRow(line as RecordData)) continue;
      const elsewhere = known.find((each) => currentIdOf(each.Id ?? "") === id);
      if (elsewhere) await takeInput(line, elsewhere);
      lines.push(line);
    }
  }
}

/** Copies what the technician has typed for the same line in another section of the page. */
async function takeInput(line: TransactionRecord, changed: TransactionRecord): Promise<void> {
  const describe = await shareDescribe(line.attributes?.type ?? "");
  const known = knownRow(changed as RecordData) ?? {};
  for (const name of Object.keys(changedValues(changed as RecordData, known as RecordData, describe))) {
    line[name] = changed[name];
  }
}

/** Updates a record. Returns false if it is gone and has no unsaved changes on this page. */
async function renew(record: TransactionRecord, latest?: TransactionRecord, computed: object = {}): Promise<boolean> {
  const known = knownRow(record as RecordData);
  if (!known) return true; // created here, and not saved yet
  const describe = await shareDescribe(record.attributes?.type ?? "");
  const changed = changedValues(record as RecordData, known as RecordData, describe);
  const input = Object.fromEntries(Object.entries(changed).filter(([name]) => !(name in computed)));
  // a technician who changes one end of an appointment sees the other end too, and means both
  const typed = Object.keys(withBothEnds(input, known as StoredRow));
  if (!latest) return typed.length > 0;
  const row = knownRow(latest as RecordData) ?? {};
  for (const { name } of describe.fields) {
    if (!(name in changed) && !typed.includes(name) && row[name] !== known[name]) record[name] = latest[name];
  }
  record.attributes = latest.attributes;
  // the save must still notice that somebody else has changed the same fields
  const before = ["LastModifiedDate", ...typed].map((name) => [name, known[name]]);
  if (typed.length > 0) rememberRow(record as DataRecord, { ...row, ...Object.fromEntries(before) } as StoredRow);
  return true;
}
