/*
 * Connects the shared routine that lets parts follow their machine with this device's tables and
 * writes, and separately looks up which given-up changes were moves. Both work on the device's
 * stored records.
 */
import { sql } from "#lib/utils/sql";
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
import type { GivenUp } from "./given-up.ts";

const device: Device = {
  read: (query) => execQuery({ query }),
  run: runAsOne,
  unsent: UNSENT_IDS_OF_EXPLORER,
  // Id comes after the spread, so an Id among the edited values can't send the update to another
  // record.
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
export async function readGivenUpMoves(givenUp: readonly GivenUp[]): Promise<GivenUpMove[]> {
  if (givenUp.length === 0) return [];
  const before = new Map(givenUp.map((change) => [change.Id, change.before]));
  // The left join keeps machines without a conflict entry. Their Type is NULL, so isRefused is
  // NULL too, and Boolean turns it into false below.
  const query = sql`SELECT moved.*, conflict.Type = 'error' AS isRefused FROM ${tableOf("IB")} AS moved
    LEFT JOIN ClientSyncConflict AS conflict USING (Id) WHERE moved.Id IN (${[...before.keys()]})`;
  const rows = await execQuery<Machine & { isRefused: number }>({ query });
  return rows.map(({ isRefused, ...moved }) => {
    // The lookup can't miss, as the query asks just for the keys of this map.
    return { moved: moved as Machine, before: before.get(moved.Id)!, isRefused: Boolean(isRefused) };
  });
}
