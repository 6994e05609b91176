import { KLOR, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  type Device,
  followMoved,
  type GivenUpMove,
  type Machine,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { runSql } from "../sync-step/device-requests.ts";
import { columnsOf, isTableInDatabase } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";

/** Lets parts follow their machines, once this run has brought others' changes. The next sync tells the org. */
export class SyncLeftBehindMachines extends SyncStep {
  protected override async perform(): Promise<void> {
    if (this._getState("FAILED")) return;
    // the technician may see no machines, or not what they are part of
    if ((await columnsOf(this, machines()))[packageName("Top_Level__c")]) await followMoved(deviceOf(this));
  }
}

/** Reads the machines among these records before the org's versions replace them. The technician is giving up their changes. */
export async function readGivenUpMoves(step: SyncStep, ids: readonly string[]): Promise<GivenUpMove[]> {
  if (ids.length === 0 || !isTableInDatabase(machines())) return [];
  const query = sql`SELECT moved.*, old_values, error_type = 'error' AS isRefused FROM ${sqlName(machines())} AS moved
    JOIN ClientSyncLog AS log ON log.Id = moved.Id JOIN ClientSyncConflict AS conflict ON conflict.Id = moved.Id
    WHERE moved.Id IN (${ids})`;
  const rows = await runSql<Machine & { old_values: string; isRefused: number }>(step, query);
  return rows.map(({ old_values, isRefused, ...moved }) => {
    return { moved: moved as Machine, before: KLOR.toObject(old_values || "{}"), isRefused: Boolean(isRefused) };
  });
}

function machines(): string {
  return packageName("Installed_Product__c");
}

function deviceOf(step: SyncStep): Device {
  return {
    read: (query) => runSql(step, query),
    run: (statements) => runSql(step, statements),
    // the explorer itself looks after machines that are being changed there
    unsent: sql`${UNSENT_IDS_OF_APPLICATION} UNION SELECT Id FROM InstallBaseLock`,
    move: (Id, { base, mine }) =>
      SyncData.writeSyncRecords({
        updateRecords: [{ Id, objectName: machines(), oldValues: { ...base, Id }, newValues: { ...mine, Id } }],
        alongside: () => [update<string>(machines(), mine as Record<string, SqlValue>, { Id })],
      }),
  };
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncLeftBehindMachines", SyncLeftBehindMachines);
