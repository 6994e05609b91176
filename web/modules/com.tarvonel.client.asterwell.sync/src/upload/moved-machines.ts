import { sql } from "#lib/utils/sql";
import { baseIn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import type { Edit } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/planned-edit";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { objectOf, tableOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  type Device,
  followMoved,
  type GivenUpMove,
  type Machine,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";

const device: Device = {
  read: (query) => execQuery({ query }),
  run: runAsOne,
  unsent: UNSENT_IDS_OF_EXPLORER,
  move: (Id, { mine }) =>
    SyncData.writeRecords([
      { objectName: objectOf("IB"), operation: "update", values: { ...(mine as Edit["values"]), Id } },
    ]),
};

/** Moves parts along with machines that the technician has moved or created. Returns whether there were any. */
export function bringPartsAlong(): Promise<boolean> {
  return followMoved(device);
}

/** The moves among the changes that the technician has given up. */
export async function readGivenUpMoves(recordIds: readonly string[]): Promise<GivenUpMove[]> {
  if (recordIds.length === 0) return [];
  const query = sql`SELECT moved.*, Fields, conflict.Type = 'error' AS isRefused FROM ${tableOf("IB")} AS moved
    JOIN (SELECT Id, Fields FROM ClientSyncLog UNION ALL SELECT Id, Fields FROM ClientSyncLogTransient) AS log USING (Id)
    LEFT JOIN ClientSyncConflict AS conflict USING (Id)
    WHERE moved.Id IN (${recordIds})`;
  const rows = await execQuery<Machine & { Fields: string; isRefused: number }>({ query });
  return rows.map(({ Fields, isRefused, ...moved }) => {
    return { moved: moved as Machine, before: baseIn({ Fields }) ?? {}, isRefused: Boolean(isRefused) };
  });
}
