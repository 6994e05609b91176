import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { SyncRecord } from "../syncevent/described-records.ts";
import { recordsIn } from "../syncevent/record-downloads.ts";
import { beginEditAt } from "../syncevent/server-changes.ts";
import { headersOf } from "./completed-orders.ts";
import type { SyncDataEvent } from "./sync-data-event.ts";

type Sent = ReadonlyMap<string, SyncRecord>;

/**
 * On an open page, or one that the power has closed, they may go on with what somebody else has changed: it comes back
 * together with what they send. And those on which they insist count from what the server holds now.
 */
export async function noteHeldBefore(step: SyncDataEvent, sent: Sent, insisted: readonly string[]): Promise<void> {
  const query = `SELECT Id FROM ClientSyncLog
    WHERE EXISTS (SELECT 1 FROM ClientCache WHERE key LIKE '${DRAFT}%' AND instr(value, Id) > 0)`;
  const drafted = new Set((await step._initSQLServiceRequest<{ Id: string }>({ query })).map(({ Id }) => Id));
  const touched = [...sent.keys(), ...(await headersOf(step, "record_type <> 'attachment'"))];
  const isUndecided = (id: string) => SyncData.isRecordOpen(id) || drafted.has(id) || insisted.includes(id);
  const ids = [...new Set(touched)].filter((id) => id && !isLocalId(id) && isUndecided(id));
  const held = { ...step._getState("HELD_BEFORE") };
  for (const prefix of new Set(ids.map((id) => id.slice(0, 3)))) {
    const { name } = (await step._describeObjectByKeyPrefix(prefix))!;
    await step._ensureSObjectTableExists(name); // nothing else may have asked for its fields since the device is on
    for (const batch of batchesOf(ids.filter((id) => id.startsWith(prefix)))) {
      const reply = await step._commonSyncObjectRecordBatch(name, batch);
      const records = step._convertRecordFieldTypes(name, recordsIn(reply[0]));
      for (const record of records) held[String(record["Id"])] = record;
    }
  }
  step._setState("HELD_BEFORE", held);
  await beginAtHeld(held, sent, insisted);
}

/** If the connection fails before their word has arrived, it still counts for what the server holds now: they aren't asked again. */
async function beginAtHeld(held: Record<string, SyncRecord>, sent: Sent, insisted: readonly string[]): Promise<void> {
  const statements = insisted.flatMap((id) => {
    const { Id: _, ...values } = sent.get(id) ?? {};
    const record = held[id];
    if (!record) return [];
    const before = Object.keys(values).map((field) => [field, record[field] ?? ""]);
    return beginEditAt("ClientSyncLog", id, Object.fromEntries(before));
  });
  if (statements.length > 0) await SyncData.writeSyncRecords({ alongside: () => statements });
}
