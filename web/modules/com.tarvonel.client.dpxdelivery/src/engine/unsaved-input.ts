import { DatetimeUtil } from "#lib/datetimeutils";
import type { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import type {
  DeletedLine,
  DPXDeliveryData,
  TransactionRecord,
} from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { getUserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import {
  type RecordData,
  storedPart,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/column-values";
import type { StoredRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/compare-rows";
import { knownRow, rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/row-as-read";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { DPXPageDetail } from "./page-detail.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { isSameValue } from "./values.ts";

/** Begins the keys of its drafts. */
export const PAGE_INPUT = "PAGE_INPUT.";

/** What was changed on a page since its last save, in a form that outlives the page. */
export interface UnsavedInput {
  writtenAt: string;
  /** The record that the page had made in an earlier save. */
  savedId?: string;
  header: ChangedRecord;
  /** By section. */
  lines: Record<string, ChangedRecord[]>;
  deleted: DeletedLine[];
}

interface ChangedRecord {
  /** Of a stored record what was changed, of a new one everything. */
  values: TransactionRecord;
  /** What a stored record held in the same fields when it was read. */
  before?: FieldValues;
}

/** `elsewhere` holds what is being typed in a view over the page, by field. */
export function unsavedInputOf(page: DPXPageMetaModel, elsewhere: TransactionRecord = {}): UnsavedInput {
  const data = page.getDataModel().getData()!;
  const { details = {}, ...header } = data.getRawValues();
  const { details: computedInLines, ...computed } = page.computedFields;
  const sections = (page.getDetailMetaModel()?.getChildNode("details") ?? []) as DPXPageDetail[];
  const open = sections.find(({ record }) => record.isOpen)?.record.input;
  const lines = Object.entries(details).map(([alias, section]) => {
    const typed = section.lines.map((line) =>
      open?.Id && open.Id === line.Id ? { ...line, ...open, ...elsewhere } : line,
    );
    const changed = typed.map((line) => changesOf(line, computedInLines[alias]));
    return [alias, changed.filter(({ before }) => !before || Object.keys(before).length > 1)] as const;
  });
  return {
    writtenAt: DatetimeUtil.getCurrentDatetimeGMT(),
    savedId: page.getDeliveryEngine().additionalInfo.savedId,
    header: changesOf(open ? header : { ...header, ...elsewhere }, computed),
    lines: Object.fromEntries(lines),
    deleted: data.getDeletedRecords(),
  };
}

function changesOf(record: TransactionRecord, computed: object = {}): ChangedRecord {
  const known = knownRow(record as RecordData);
  const { __new: _, ...values } = record;
  if (!known) return { values };
  const isChanged = (name: string) => String(storedPart(record[name]) ?? "") !== String(known[name] ?? "");
  const names = Object.keys(known).filter((name) => name !== "Id" && !(name in computed) && isChanged(name));
  return {
    values: { Id: currentIdOf(record.Id), ...pick(record, names) },
    before: pick(known, ["LastModifiedDate", ...names]),
  };
}

/**
 * Puts the input into the records of a page that has been opened again. Answers the sections that no longer have a line in
 * which something was changed.
 */
export function resumeInput(page: DPXDeliveryData, { header, lines, deleted }: UnsavedInput): string[] {
  const record = page.getRawValues();
  const incomplete = new Set<string>();
  putBack(record, header);
  for (const [alias, changed] of Object.entries(lines)) {
    const section = record.details?.[alias];
    if (!section) continue; // the office has taken it off the page
    // a page that makes lines out of others has just made them anew
    section.lines = section.lines.filter((line) => knownRow(line as RecordData));
    for (const line of changed) {
      const stored = lineIn(section.lines, line.values.Id);
      if (stored) putBack(stored, line);
      else if (line.before) incomplete.add(alias);
      else section.lines.push(line.values);
    }
  }
  for (const { alias, id } of deleted) {
    const found = lineIn(record.details?.[alias]?.lines, id);
    if (found) page.deleteDetailRecords([{ rowIndex: record.details![alias]!.lines.indexOf(found) }], alias);
  }
  return [...incomplete];
}

function lineIn(lines: TransactionRecord[] = [], id?: string): TransactionRecord | undefined {
  return lines.find((line) => id && currentIdOf(line.Id) === currentIdOf(id));
}

/** The save still has to notice what others have changed since. What the technician has changed elsewhere since stays. */
function putBack(record: TransactionRecord, { values, before }: ChangedRecord): void {
  const row = knownRow(record as RecordData) ?? {};
  if (!before) return void Object.assign(record, values);
  const { LastModifiedDate, ...typedOver } = before;
  const isOwn = row["LastModifiedDate"] === LastModifiedDate || row["LastModifiedById"] === getUserInfo().UserId;
  const isNewer = (name: string) => isOwn && !isSameValue(row[name], typedOver[name]);
  const names = Object.keys(typedOver).filter((name) => !isNewer(name));
  Object.assign(record, pick(values, names));
  rememberRow(record as DataRecord, { ...row, LastModifiedDate, ...pick(before, names) } as StoredRow);
}

function pick(from: object, names: readonly string[]): FieldValues {
  return Object.fromEntries(names.map((name) => [name, (from as FieldValues)[name]]));
}
