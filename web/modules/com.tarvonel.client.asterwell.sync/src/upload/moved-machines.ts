import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-cache";
import { baseIn, readEntries } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import { type Edit, SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom, selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  type Device,
  followMoved,
  type GivenUpMove,
  givenUpMove,
  type Machine,
  rejoinParts,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { UNSENT_IDS } from "../own-tables.ts";

const GIVEN_UP_MOVES = "GivenUpMoves";

const device: Device = {
  read: (query) => execQuery({ query }),
  run: runAsOne,
  unsent: UNSENT_IDS,
  move: (Id, { mine }) =>
    SyncData.writeRecords([
      { objectName: objectOf("IB"), operation: "update", values: { ...(mine as Edit["values"]), Id } },
    ]),
};

/** Answers whether any part had to follow a machine that the technician has moved or made. */
export function bringPartsAlong(): Promise<boolean> {
  return followMoved(device);
}

/** Those among these records, and those of a run that broke off. */
export async function readGivenUpMoves(recordIds: readonly string[]): Promise<GivenUpMove[]> {
  const left: GivenUpMove[] = JSON.parse((await readCached(GIVEN_UP_MOVES)) ?? "[]");
  const entries = recordIds.length > 0 ? await readEntries(recordIds) : [];
  const machines = await execQuery<Machine>({ query: selectFrom<string>(objectOf("IB"), { Id: recordIds }) });
  const query = selectFrom<string>("ClientSyncConflict", { Id: recordIds, Type: "error" });
  const refusals = await execQuery<{ Id: string }>({ query });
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
