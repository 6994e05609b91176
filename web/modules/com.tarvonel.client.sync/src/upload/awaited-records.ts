import { packageName } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";

import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  AWAITS_EXPLORER,
  EXPLORER_CLOSED,
  INCOMPLETE,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { ExternalAnswer } from "../api.ts";
import { storeConflict } from "../sync-step/change-log.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { columnsOf } from "../sync-step/tables.ts";
import type { SyncStep } from "../sync-step.ts";
import type { Waiting } from "./plan.ts";

/**
 * Finds the records that the server can't get yet: new ones that the explorer has stored without a required value, new ones
 * that only a laptop's explorer can send, and those that were created since the pass began. Also finds parts that have moved
 * with an incomplete machine: at the office they would be in the new place without it.
 */
export async function readIncomplete(step: SyncStep): Promise<Waiting> {
  const ids = await readIds(
    step,
    sql`SELECT Id FROM ClientSyncLogTransient UNION SELECT local_id FROM SyncDependentLog
    UNION SELECT Id FROM ClientSuccSyncLog WHERE operation = 'insert' AND Id NOT IN (SELECT Id FROM ClientSyncLog)`,
  );
  if (ids.length > 0) ids.push(...(await readPartsMovedAlong(step)));
  return Object.fromEntries(ids.map((id) => [id, "value"]));
}

async function readPartsMovedAlong(step: SyncStep): Promise<string[]> {
  const [machines, whole] = [packageName("Installed_Product__c"), packageName("Parent__c")];
  const [known] = await runSql(step, sql`SELECT Id FROM ClientSyncLogTransient WHERE ObjectName = ${machines} LIMIT 1`);
  // if the technician may not see what machines are part of, all parts go
  if (!known || !(await columnsOf(step, machines))[whole]) return [];
  const isMoved = ["Site__c", "Sub_Location__c"].map((place) => sql`new_values LIKE ${`%"${packageName(place)}"%`}`);
  const query = sql`SELECT Id FROM ClientSyncLog WHERE (${joined(isMoved, " OR ")}) AND Id IN (
    WITH RECURSIVE family(Id) AS (SELECT Id FROM ClientSyncLogTransient
      UNION SELECT part.Id FROM family JOIN ${sqlName(machines)} AS part ON part.${sqlName(whole)} = family.Id)
    SELECT Id FROM family)`;
  return readIds(step, query);
}

/**
 * Tells the technician about new machines that lack a value. Such a machine stays on the device, and so does the order that
 * names it. The explorer marks only the machine, so somebody who works on the order would never learn why the office doesn't
 * get it.
 */
export async function tellOfIncomplete(step: SyncStep, held: readonly string[]): Promise<void> {
  const references = step._getState("UNSYNCABLE_RECORDS") ?? {};
  const awaited = held.flatMap((id) => references[id] ?? []);
  if (awaited.length === 0) return;
  const query = sql`SELECT Id FROM ClientSyncLogTransient WHERE Id IN (${awaited})`;
  const Id = await readIds(step, query);
  await storeConflict(step, { Id, operation: "insert", error_type: "error", error_message: INCOMPLETE });
}

/** Tells the technician which records wait for a new one that only a laptop's explorer can send. Keeps other messages. */
export async function tellOfUnsent(
  step: SyncStep,
  awaited: readonly string[],
  { unsent = {}, error }: ExternalAnswer,
): Promise<void> {
  const query = sql`SELECT local_id, parent_record_id AS Id FROM SyncDependentLog
    WHERE local_id IN (${awaited}) AND parent_record_id NOT IN (SELECT Id FROM ClientSyncConflict)`;
  const { message = EXPLORER_CLOSED } = (error ?? {}) as { message?: string };
  for (const { Id, local_id } of await runSql<{ Id: string; local_id: string }>(step, query)) {
    const error_message = `${AWAITS_EXPLORER} ${unsent[local_id] ?? message}`;
    const operation = isLocalId(Id) ? "insert" : "update";
    await storeConflict(step, { Id, operation, error_type: "error", error_message });
  }
}

/** Removes these notices, since what the records wait for may be there by now. Decisions of the technician stay. */
export async function forgetWaiting(step: SyncStep, notice: typeof INCOMPLETE | typeof AWAITS_EXPLORER): Promise<void> {
  const query = sql`DELETE FROM ClientSyncConflict WHERE coalesce(override_flag, '') IN ('', 'CLIENT_OVERRIDE')
    AND instr(error_message, ${notice}) = 1`;
  await trySql(step, { query });
}
