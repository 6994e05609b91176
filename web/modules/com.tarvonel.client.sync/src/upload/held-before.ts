import { sql } from "#lib/utils/sql";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { readAtServer } from "../download/at-server.ts";
import { toStoredValues } from "../sqlschema.ts";
import { groupByObject, readIds, type SyncRecord } from "../sync-step/described-records.ts";
import { noteAtServer } from "../sync-step/server-changes.ts";
import { ensureObjectTable } from "../sync-step/tables.ts";
import type { UploadStep } from "./upload-step.ts";

/**
 * Notes the server's versions of these records before the technician's changes go up. The technician may still be working on
 * one, on an open page or on one that was interrupted. When the record comes back, it contains others' changes as well as the
 * technician's, and the page has to tell them apart.
 */
export async function noteHeldBefore(step: UploadStep, touched: readonly string[]): Promise<void> {
  const query = sql`SELECT Id FROM ClientSyncLog
    WHERE EXISTS (SELECT 1 FROM ClientCache WHERE key LIKE ${`${DRAFT}%`} AND instr(value, Id) > 0)`;
  const drafted = new Set(await readIds(step, query));
  const isUndecided = (id: string) => SyncData.isRecordOpen(id) || drafted.has(id);
  const ids = [...new Set(touched)].filter((id) => id && !isLocalId(id) && isUndecided(id));
  const held: SyncRecord[] = [];
  for await (const { objectName, records } of readAtServer(step, await groupByObject(step, ids))) {
    // loads the object's fields, in case nothing has needed them since the start
    await ensureObjectTable(step, objectName);
    held.push(...toStoredValues(objectName, records));
  }
  const copies = step._getState("AT_SERVER") ?? {};
  for (const record of held) {
    const id = String(record["Id"]);
    noteAtServer(step, id, copies[id]?.sent ? { held: record } : { held: record, answer: undefined });
  }
}
