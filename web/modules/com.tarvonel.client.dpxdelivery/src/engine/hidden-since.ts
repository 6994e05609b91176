import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import {
  type RecordData,
  storedPart,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/column-values";
import { lostTexts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/lost-texts";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/row-as-read";
import { shareFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { DPXPageMetaModel } from "./page-meta-model.ts";

/** What was typed in fields that the office has hidden since the page was opened: a save leaves it out. */
export async function textsHiddenSince(page: DPXPageMetaModel): Promise<string[]> {
  if (page.getProcessType() === "CHECKLIST") return []; // the org has no fields for its questions
  const { details = {}, ...header } = page.getDataModel().getData()!.getRawValues();
  const records = [header, ...Object.values(details).flatMap(({ lines }) => lines)];
  const texts: string[] = [];
  for (const objectName of new Set(records.map(({ attributes }) => attributes?.type ?? ""))) {
    const names = (await shareFields(objectName)).map(({ name }) => name);
    const hidden = (page.getObjectInfo(objectName)?.fields ?? []).filter(({ name }) => !names.includes(name));
    if (names.length === 0 || hidden.length === 0) continue; // the save itself speaks of objects that are gone
    for (const record of records.filter(({ attributes }) => attributes?.type === objectName)) {
      const typed = hidden.map(({ name }) => name).filter((name) => isChanged(record, name));
      texts.push(...lostTexts(record, typed, () => false));
    }
  }
  return texts;
}

function isChanged(record: TransactionRecord, name: string): boolean {
  const before = knownRow(record as RecordData)?.[name];
  return String(storedPart(record[name]) ?? "") !== String(before ?? "");
}
