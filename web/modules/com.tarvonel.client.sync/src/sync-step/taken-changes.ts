import { KLOR } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { closedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { isSame } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import type { SyncStep } from "../sync-step.ts";
import type { LogRow } from "./change-log.ts";
import { tellOfEdits, typedOf } from "./closed-fields.ts";
import { groupByObject, readRecords } from "./described-records.ts";
import { runSql, trySql } from "./device-requests.ts";
import { askForDescribe, readDescribe } from "./object-describes.ts";

/**
 * The beginning of the cache keys for changes that the server has accepted. They stay until the device has seen what became of
 * them.
 */
const TAKEN = "TAKEN_CHANGES.";

/** Notes accepted changes, in the transaction that removes them from the log. */
export function notingTaken(changes: readonly LogRow[]): Sql[] {
  if (changes.length === 0) return [];
  const values = changes.map(({ Id, old_values, new_values }) => ({ Id, old_values, new_values }));
  return caching(`${TAKEN}${changes[0]!.Id}.${Date.now()}`, JSON.stringify(values));
}

/**
 * Until the next configuration sync the device doesn't know that the office has closed a field. The server then ignores what
 * was typed there, and doesn't say so. Such an edit goes back into the log, and the technician is told.
 */
export async function findUntoldClosedFields(step: SyncStep): Promise<void> {
  const notes = await runSql<Row<"ClientCache">>(step, sql`SELECT * FROM ClientCache WHERE key LIKE ${`${TAKEN}%`}`);
  if (notes.length === 0) return;
  const taken = notes.flatMap(({ value }) => JSON.parse(value) as LogRow[]);
  const fetched = step._getState("TX_FETCH_RECORD_IDS") ?? {};
  for (const { value: name, values: ids } of await groupByObject(step, [...new Set(taken.map(({ Id }) => Id))])) {
    const ofObject = new Set(ids);
    const changes = taken.filter(({ Id }) => ofObject.has(Id));
    const values = ids.filter((id) => !fetched[id]); // uploaded by a sync that was interrupted
    await step._commonSyncObjectRecords([{ value: name, values }], "update.incremental");
    const rows = new Map((await readRecords<FieldValues>(step, name, ids)).map((row) => [row["Id"], row]));
    const lost = changes.flatMap((change) => lostEdits(change, rows.get(change.Id) ?? {}));
    if (lost.length === 0) continue;
    // the field may still be open: perhaps the office's own rules have changed the value
    const [before, now] = [await readDescribe(step, name), await askForDescribe(step, name)];
    if (!before || !now) continue;
    const closed = closedFields(before.fields, now);
    const untold = await typedOf(lost.filter(({ field }) => closed.some((each) => each.name === field)));
    const updateRecords = untold.map(({ Id, field, old, value }) => {
      return { Id, oldValues: { Id, [field]: old }, newValues: { Id, [field]: value } };
    });
    if (updateRecords.length === 0) continue;
    await SyncData.writeSyncRecords({ updateRecords, isSuccessive: false, isReplay: true });
    await tellOfEdits(step, ids[0]!.slice(0, 3), closed);
  }
  if (step._getState("FAILED")) return;
  await trySql(step, { query: deleteFrom("ClientCache", { key: notes.map(({ key }) => key) }) });
}

/** The edits that the server doesn't have: it has the earlier value, none, or one that others have typed since. */
function lostEdits({ Id, old_values, new_values }: LogRow, row: FieldValues) {
  const old = KLOR.toObject<FieldValues>(old_values || "{}");
  const edits = Object.entries(KLOR.toObject<FieldValues>(new_values || "{}"));
  return edits.flatMap(([field, value]) =>
    field in row && !isSame(row[field], value) ? { Id, field, old: old[field], value } : [],
  );
}
