/*
 * Compares the field lengths that the page knows with those that shareFields returns now, one
 * object type at a time. Where a field is missing or has become shorter, the header and lines of
 * that type are searched for texts that differ from the row as read. What lostTexts makes of these
 * is gathered into one list.
 */
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { lostTexts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/lost-texts";
import {
  type RecordData,
  storedPart,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { shareFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import type { DPXPageMetaModel } from "./page-meta-model.ts";

/** Texts typed into fields that the office has hidden or shortened since the page was opened. A save leaves them out. */
export async function textsHiddenSince(page: DPXPageMetaModel): Promise<string[]> {
  if (page.getProcessType() === "CHECKLIST") return []; // the org has no fields for its questions
  // Takes the lines out of the header, so that both can be treated as records of their own type.
  const { details = {}, ...header } = page.getDataModel().getData()!.getRawValues();
  const records = [header, ...Object.values(details).flatMap(({ lines }) => lines)];
  const texts: string[] = [];
  for (const objectName of new Set(records.map(({ attributes }) => attributes?.type ?? ""))) {
    const lengths = new Map((await shareFields(objectName)).map(({ name, length }) => [name, Number(length)]));
    if (lengths.size === 0) continue; // the object is gone, which the save itself reports
    // A field cut from 255 to 80 characters counts as changed, one extended from 80 to 255
    // doesn't.
    const changed = (page.getObjectInfo(objectName)?.fields ?? []).filter(
      ({ name, length }) => !lengths.has(name) || lengths.get(name)! < Number(length),
    );
    if (changed.length === 0) continue;
    for (const record of records.filter(({ attributes }) => attributes?.type === objectName)) {
      const lost = changed.map(({ name }) => name).filter((name) => isChanged(record, name));
      // A missing field gets the limit 0, so no text but an empty one passes as fitting.
      texts.push(...lostTexts(record, lost, (name) => textIn(record, name).length <= (lengths.get(name) ?? 0)));
    }
  }
  return texts;
}

function isChanged(record: TransactionRecord, name: string): boolean {
  // Without a known row the comparison is with an empty text, so anything filled in counts as
  // changed.
  return textIn(record, name) !== String(knownRow(record as RecordData)?.[name] ?? "");
}

function textIn(record: TransactionRecord, name: string): string {
  return String(storedPart(record[name]) ?? "");
}
