/**
 * A machine moves with all its parts, and the org takes or refuses each of them alone. Where one is given up, the others have
 * moved without it. Nobody who fetches a machine would get the parts that name another topmost one.
 */
import { packageName } from "#lib/utils";
import { withParts } from "#modules/com.tarvonel.client.asterwell.offline.model/src/moved-machines";
import { readRows } from "#modules/com.tarvonel.client.asterwell.offline.model/src/read-rows";
import { objectOf, type StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-cache";
import { baseIn, readEntries } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-log";
import { type Edit, SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { deleteFrom, selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

export interface Move {
  Id: string;
  /** The changed fields, each with what stood there before. */
  before: FieldValues;
  /** The machine as the technician had moved it. */
  moved: StoredRecord;
  /** The org wants the machine to stay where it is. */
  isRefused: boolean;
}

const OWNER = "Company__c";
const SITE = ["Site__c", "Sub_Location__c"];
const PLACE = [...SITE, OWNER];
const ABOVE = ["Parent__c", "Top_Level__c"];

const GIVEN_UP_MOVES = "GivenUpMoves";

/**
 * The machines among these records that wait with another place or owner, or below another machine; and those of a run that broke
 * off.
 */
export async function readMoves(recordIds: readonly string[]): Promise<Move[]> {
  const left: Move[] = JSON.parse((await readCached(GIVEN_UP_MOVES)) ?? "[]");
  const given = recordIds.length > 0 ? await readEntries(recordIds) : [];
  const machines = await readRows(selectFrom<string>(objectOf("IB"), { Id: recordIds }));
  const refusals = await readRows(selectFrom<string>("ClientSyncConflict", { Id: recordIds, Type: "error" }));
  const moves = machines
    .flatMap((moved) =>
      given.filter(({ Id }) => Id === moved.Id).map((entry) => ({ moved, before: baseIn(entry) ?? {} })),
    )
    .map(({ moved, before }): Move => {
      const { Id } = moved;
      const isOnlyMoved = Object.keys(before).every((name) => [...PLACE, ...ABOVE].map(packageName).includes(name));
      return { Id, before, moved, isRefused: isOnlyMoved && refusals.some((refusal) => refusal.Id === Id) };
    })
    .filter((move) => changedAmong([...PLACE, ...ABOVE], move).length > 0);
  return [...left, ...moves];
}

/** Written down with the org's version: the power may go before the parts have followed it. */
export function noting(moves: readonly Move[]): string {
  return caching(GIVEN_UP_MOVES, JSON.stringify(moves));
}

export const forgetMoves = deleteFrom<string>("ClientCache", { Key: GIVEN_UP_MOVES });

/**
 * With the org's version in place. Parts come back with their machine; a part that only went along goes along again, unless the
 * org has refused just that: it would do so forever.
 */
export async function rejoinParts(move: Move): Promise<void> {
  const { Id, before, isRefused } = move;
  const [objectName, parent] = [objectOf("IB"), packageName("Parent__c")];
  const read = async (Id: Values[string]) => (await readRows(selectFrom<string>(objectName, { Id })))[0] as Values;
  const machine = await read(Id);
  if (!machine) return;
  const leader = !isRefused && !(parent in before) && machine[parent] ? await read(machine[parent]) : undefined;
  const place = changedAmong(PLACE, move).map((name) => {
    const isLeftByOthers = (machine[name] ?? "") === (before[name] ?? "");
    return [name, (leader && isLeftByOthers ? leader : machine)[name] ?? ""];
  });
  const above = changedAmong(ABOVE, move).length > 0 && { [parent]: machine[parent] ?? "" };
  const values = { ...Object.fromEntries(place), ...above, Id };
  const [own, ...parts] = await withParts(
    { objectName, operation: "update", values },
    String(move.moved[packageName(OWNER)] ?? ""),
  );
  await SyncData.writeRecords([...(isRefused ? [] : [own!]), ...(await whereTheyStand(parts, move))]);
}

/** A part that never went along, since others have put it somewhere else, stays in its place. */
async function whereTheyStand(parts: Edit[], { moved }: Move): Promise<Edit[]> {
  const rows = await readRows(selectFrom<string>(objectOf("IB"), { Id: parts.map(({ values }) => values.Id) }));
  const places = SITE.map(packageName);
  const wentAlong = rows.filter((row) => places.every((name) => (row[name] ?? "") === (moved[name] ?? "")));
  return parts.map((part) => {
    if (wentAlong.some(({ Id }) => Id === part.values.Id)) return part;
    const others = Object.entries(part.values).filter(([name]) => !places.includes(name));
    return { ...part, values: { ...Object.fromEntries(others), Id: part.values.Id } };
  });
}

function changedAmong(fields: string[], { before }: Move): string[] {
  return fields.map(packageName).filter((name) => name in before);
}
