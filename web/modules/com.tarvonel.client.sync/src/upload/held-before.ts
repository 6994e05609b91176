import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { readAtServer } from "../download/at-server.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import type { UploadStep } from "./upload-step.ts";

/**
 * On an open page, or one that the power has closed, they may go on with what somebody else has changed: it comes back
 * together with what they send.
 */
export async function noteHeldBefore(step: UploadStep, touched: readonly string[]): Promise<void> {
  const query = `SELECT Id FROM ClientSyncLog
    WHERE EXISTS (SELECT 1 FROM ClientCache WHERE key LIKE '${DRAFT}%' AND instr(value, Id) > 0)`;
  const drafted = new Set(await step._readIds(query));
  const isUndecided = (id: string) => SyncData.isRecordOpen(id) || drafted.has(id);
  const ids = [...new Set(touched)].filter((id) => id && !isLocalId(id) && isUndecided(id));
  const held: SyncRecord[] = [];
  for await (const { objectName, records } of readAtServer(step, await step._byObject(ids))) {
    await step._ensureSObjectTableExists(objectName); // nothing else may have asked for its fields since the device is on
    held.push(...step._convertRecordFieldTypes(objectName, records));
  }
  const copies = step._getState("AT_SERVER") ?? {};
  for (const record of held) {
    const id = String(record["Id"]);
    step._noteAtServer(id, copies[id]?.sent ? { held: record } : { held: record, answer: undefined });
  }
}
