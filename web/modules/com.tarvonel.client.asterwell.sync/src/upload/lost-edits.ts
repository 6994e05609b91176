/**
 * The technician's changes to records that the office has since deleted. They can't be sent, but the technician is told what
 * they were. Until then they are stored, since the power may fail first.
 */

import { withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { caching, readCachedOfRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { baseIn, readEntries } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { explorer } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom, selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { typedWords } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import type { SyncRun } from "../sync-run.ts";
import { ALL_GIVEN_UP } from "./conflicts.ts";

const DELETED = "Somebody has deleted these records. What you have typed there can't be sent any more:\n{{edits}}";

export const forgettingLostEdits = sql`DELETE FROM ClientCache WHERE Key LIKE 'LostEdit.%'`;

/** Called before the records are removed. */
export async function noteLostEdits(
  sync: SyncRun,
  objectName: string,
  records: readonly StoredRecord[],
): Promise<void> {
  const Id = records.map((record) => record.Id);
  const isGivenUp = sql`SELECT Id FROM ClientSyncConflict WHERE Id IN (${Id}) AND ${ALL_GIVEN_UP}`;
  const givenUp = new Set((await execQuery<StoredRecord>({ query: isGivenUp })).map((conflict) => conflict.Id));
  const edits = (await readEntries(Id)).filter((entry) => !givenUp.has(entry.Id));
  const notes = edits.map(async (entry) => {
    const record = records.find(({ Id }) => Id === entry.Id)!;
    const typed = baseIn(entry) ?? {};
    const fields = sync.describe(objectName).fields.filter(({ name }) => name in typed);
    const references = fields.filter(({ type }) => type === "reference").map(({ name }) => name);
    const words = typedWords(fields, { ...record, ...(await namesIn(record, references)) });
    return caching(`LostEdit.${entry.Id}`, `${record["Name"] || typed["Name"]}: ${words}`);
  });
  if (notes.length > 0) await runAsOne(await Promise.all(notes));
}

/** The names of referenced records, since the technician can't read ids. */
async function namesIn(record: StoredRecord, references: readonly string[]): Promise<Record<string, string>> {
  const query = selectFrom("SFRecordName", { Id: references.map((field) => String(record[field] ?? "")) });
  const names = new Map((await execQuery<{ Id: string; Name: string }>({ query })).map(({ Id, Name }) => [Id, Name]));
  return Object.fromEntries(references.map((field) => [field, names.get(String(record[field])) ?? ""]));
}

/** Shows one message for all lost changes, as soon as the technician isn't typing. */
export async function tellOfLostEdits(): Promise<void> {
  await explorer().workEnds();
  const edits = await withFallback(readCachedOfRecords("LostEdit."), () => []);
  if (edits.length === 0) return;
  explorer().showQuickMessage("info", DELETED, { edits: edits.map(({ Value }) => Value).join("\n") });
  const forget = deleteFrom<string>("ClientCache", { Key: edits.map(({ Key }) => Key) });
  await withFallback(execQuery({ query: forget }), () => []); // if this fails, the message is shown once more
}
