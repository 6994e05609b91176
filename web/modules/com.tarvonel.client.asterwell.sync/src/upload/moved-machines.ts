import { readRows } from "#modules/com.tarvonel.client.asterwell.offline.model/src/read-rows";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-cache";
import {
  baseIn,
  type LoggedRecord,
  readEntries,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import {
  currentIdOf,
  type Edit,
  SyncData,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { deleteFrom, selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  type Device,
  followWholes,
  type GivenUpMove,
  givenUpMove,
  linksOfMachines,
  rejoinParts,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { UNSENT_IDS } from "../own-tables.ts";

const GIVEN_UP_MOVES = "GivenUpMoves";

const device: Device = {
  read: readRows,
  unsent: UNSENT_IDS,
  move: (Id, { mine }) =>
    SyncData.writeRecords([
      { objectName: objectOf("IB"), operation: "update", values: { ...(mine as Edit["values"]), Id } },
    ]),
};

/** Machines that the technician has moved or made, and that the org hasn't got like this yet. */
export async function readMoved(): Promise<string[]> {
  const logs = ["ClientSyncLog", "ClientSyncLogTransient"];
  const query = logs.map((log) => selectFrom<string>(log, { ObjectName: objectOf("IB") })).join(" UNION ALL ");
  return (await readRows<LoggedRecord>(query)).flatMap((entry) => {
    const base = baseIn(entry);
    const isMoved = !base || isLocalId(entry.Id) || linksOfMachines().some((name) => name in base);
    return isMoved ? entry.Id : [];
  });
}

/** Answers whether any part had to follow the machines that were `moved` before this run. */
export function bringPartsAlong(moved: readonly string[], isRefused: (id: string) => boolean): Promise<boolean> {
  return followWholes(
    device,
    moved.map(currentIdOf).filter((id) => !isRefused(id)),
  );
}

/** Those among these records, and those of a run that broke off. */
export async function readGivenUpMoves(recordIds: readonly string[]): Promise<GivenUpMove[]> {
  const left: GivenUpMove[] = JSON.parse((await readCached(GIVEN_UP_MOVES)) ?? "[]");
  const entries = recordIds.length > 0 ? await readEntries(recordIds) : [];
  const machines = await readRows(selectFrom<string>(objectOf("IB"), { Id: recordIds }));
  const refusals = await readRows(selectFrom<string>("ClientSyncConflict", { Id: recordIds, Type: "error" }));
  const isRefused = (id: string) => refusals.some(({ Id }) => Id === id);
  const moves = entries.flatMap((entry) => {
    const moved = machines.find(({ Id }) => Id === entry.Id);
    return moved ? givenUpMove(moved, baseIn(entry) ?? {}, isRefused(entry.Id)) : [];
  });
  return [...left, ...moves];
}

/** Written down with the org's version: the power may go before the parts have followed it. */
export function noting(moves: readonly GivenUpMove[]): string {
  return caching(GIVEN_UP_MOVES, JSON.stringify(moves));
}

export const forgetMoves = deleteFrom<string>("ClientCache", { Key: GIVEN_UP_MOVES });

export async function bringPartsBack(moves: readonly GivenUpMove[]): Promise<void> {
  for (const move of moves) await rejoinParts(device, move);
}
