/**
 * A machine moves with all its parts. But the org accepts or refuses each part by itself, and meanwhile others may add
 * new parts, or put the whole machine into another one. A device that downloads a machine doesn't get parts that name
 * another topmost machine. So parts are made to follow the machine that they belong to.
 */

import { packageName } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { caching } from "../cache/table-cache.ts";
import { asList } from "../former-forms.ts";
import { shareDescribe } from "../meta-data/describes.ts";
import type { FieldValues } from "./change.ts";
import { type Edit, isSame } from "./merge.ts";
import { forgettingAllSold, selectingSellers } from "./sold-parts.ts";

export type Machine = { Id: string } & FieldValues;

/** How each application works with its database. */
export interface Device {
  read<Row extends object>(query: Sql): PromiseLike<Row[]>;
  /** Runs all of the statements or none. */
  run(statements: readonly Sql[]): PromiseLike<unknown>;
  /** Stores a part's new place, and lets the org know. */
  move(partId: string, place: Edit): PromiseLike<unknown>;
  /** Selects the ids of records with changes that the org hasn't got yet. */
  unsent: Sql;
}

/** A machine that the technician had moved, before they chose the org's version after all. */
export interface GivenUpMove {
  /** The changed fields with their former values. */
  before: FieldValues;
  /** The machine as the technician had moved it. */
  moved: Machine;
  /** Whether the org insists that the machine stays where it is. */
  isRefused: boolean;
}

/** The prefix of the cache key of such a machine, which is kept until the parts have followed. */
const GIVEN_UP = "GivenUpMove";

/**
 * Notes the machine. Run the statements in the transaction that stores the org's version, since the power may fail
 * before the parts have followed. There are none if neither the machine's place nor its owner was changed.
 */
export function notingGivenUp({ before, moved, isRefused }: GivenUpMove): Sql[] {
  const links = [...linksOfMachines(), packageName("Company__c")];
  const changed = Object.keys(before).filter((name) => name !== "Id");
  if (!changed.some((name) => links.includes(name))) return [];
  const move = { before, moved, isRefused: isRefused && changed.every((name) => links.includes(name)) };
  return caching(GIVEN_UP + moved.Id, JSON.stringify(move));
}

interface Found extends Machine {
  isUnsent: number;
  isDisputed: number;
}

/** Returns the values that a part takes over from the machine that it belongs to. */
type Rule = (part: Found, whole: Found) => FieldValues | undefined;

/** The fields that say where a machine is: what it is part of, and its place. */
export function linksOfMachines(): string[] {
  return ["Parent__c", "Top_Level__c", "Site__c", "Sub_Location__c"].map(packageName);
}

/** The prefix of the cache key of a machine whose move the org has accepted. Its parts may still have to follow. */
const MOVED = "MovedMachine.";
const ID = sql`substr(key, ${MOVED.length + 1})`;
/**
 * The cached value is first the topmost machine that was sent to the org, or "untold". After the first check, it says
 * what the machine does.
 */
const [UNTOLD, FOLLOWS, STAYS] = ["untold", "follows", "stays"] as const;

/** Notes machines that the org has accepted. Run the statements in the transaction that settles the changes. */
export function notingMoved(taken: readonly Machine[]): Sql[] {
  const links = linksOfMachines();
  const top = links[1]!;
  const moved = taken.filter((machine) => links.some((name) => name in machine));
  return moved.flatMap((machine) => note(machine.Id, top in machine ? String(machine[top] ?? "") : UNTOLD));
}

/** The same for new machines, by the ids that the org has given them. */
export function notingMade(machineIds: readonly string[]): Sql[] {
  return machineIds.flatMap((id) => note(id, UNTOLD));
}

function note(machineId: string, value: string): Sql[] {
  return caching(MOVED + machineId, value);
}

interface Note {
  Id: string;
  value: string;
  isAsTold: number;
  isAwaited: number;
}

/**
 * Lets parts follow their machines, once others' changes have arrived. Returns whether any part had to. The next sync
 * checks again, since it brings the parts that others have added during this one. While changes of machines wait here,
 * every sync checks, since nobody knows where the org has those machines. If the office's own code has set another
 * topmost machine than the one that was sent, that machine is left alone: the code would do the same again with each
 * sync. If the machine has unsent changes, it was the technician who has moved it on.
 */
export async function followMoved(device: Device): Promise<boolean> {
  const haveRejoined = await rejoinParts(device);
  const [machines, top] = [sqlName(packageName("Installed_Product__c")), sqlName(linksOfMachines()[1]!)];
  const isAwaited = sql`EXISTS (SELECT 1 FROM ${machines} WHERE Id NOT LIKE '%local%'
    AND (Id IN (${device.unsent}) OR Id IN (SELECT Id FROM ClientSyncConflict)))`;
  await device.run([forgettingAllSold(sql`NOT ${isAwaited}`)]);
  const notes = await device.read<Note>(sql`SELECT ${ID} AS Id, value,
      value IN (${[UNTOLD, FOLLOWS]}, coalesce(${top}, '')) OR machine.Id IN (${device.unsent}) AS isAsTold,
      ${isAwaited} AS isAwaited
    FROM ClientCache LEFT JOIN ${machines} AS machine ON machine.Id = ${ID} WHERE key LIKE ${`${MOVED}%`}`);
  if (notes.length === 0) return haveRejoined;
  const staying = notes.filter(({ isAsTold }) => !isAsTold);
  const haveFollowed = await followWholes(device, notes.map(idOf), staying.map(idOf));
  const isOver = notes.every(({ value, isAwaited }) => !isAwaited && (value === FOLLOWS || value === STAYS));
  const looked = notes.flatMap(({ Id, isAsTold }) => note(Id, isAsTold ? FOLLOWS : STAYS));
  await device.run(isOver ? [sql`DELETE FROM ClientCache WHERE key LIKE ${`${MOVED}%`}`] : looked);
  return haveRejoined || haveFollowed;
}

function followWholes(device: Device, moved: readonly string[], staying: readonly string[]): Promise<boolean> {
  const [parent, top, ...place] = linksOfMachines() as [string, string, string, string];
  return goThrough(device, moved, (part, whole) => {
    if (part.isUnsent || part.isDisputed || whole.isDisputed || staying.includes(part.Id)) return undefined;
    const topmost = whole[top] || whole.Id;
    const isLinked = (part[top] || moved.includes(part.Id)) && (whole[top] || !whole[parent]);
    // if two people have put two machines into each other, these would follow one another for ever
    if (!isLinked || topmost === part[top] || topmost === part.Id) return undefined;
    const isPlaced = (!part[top] && part[place[0]]) || !whole[place[0]];
    return { [top]: topmost, ...(!isPlaced && only(place, whole)) };
  });
}

/** Brings parts back to the machines whose moves were given up, once these have the org's version. */
async function rejoinParts(device: Device): Promise<boolean> {
  const notes = sql`FROM ClientCache WHERE key LIKE ${`${GIVEN_UP}%`}`;
  const noted = await device.read<{ moves: string }>(sql`SELECT value AS moves ${notes}`);
  const givenUp = noted.flatMap(({ moves }) => asList<GivenUpMove>(JSON.parse(moves)));
  let haveRejoined = false;
  for (const move of givenUp) if (await rejoin(device, move)) haveRejoined = true;
  if (noted.length > 0) await device.run([sql`DELETE ${notes}`]);
  return haveRejoined;
}

/**
 * Parts return with their machine, unless others have put them somewhere else. If the machine itself had only followed
 * the one it belongs to, it follows that again, unless the org has refused exactly this: it would do so for ever.
 */
async function rejoin(device: Device, { before, moved, isRefused }: GivenUpMove): Promise<boolean> {
  const { Id } = moved;
  if (isRefused) await device.run(note(Id, STAYS));
  const [parent, top, ...place] = linksOfMachines() as [string, string, string, string];
  const owner = packageName("Company__c");
  const isChanged = (names: string[]) => names.some((name) => name in before);
  const sellers = await device.read<Machine & { soldPart: string }>(selectingSellers());
  const sellerOf = new Map(sellers.map((seller) => [seller.soldPart, seller]));
  return goThrough(device, [Id], (part, whole) => {
    const isOwn = part.Id === Id;
    if (isOwn && (isRefused || parent in before)) return undefined;
    const left = isOwn ? { ...part, ...before } : moved;
    const wasWith = (names: string[]) => isChanged(names) && names.every((name) => isSame(part[name], left[name]));
    const seller = sellerOf.get(part.Id);
    return {
      ...(isChanged([parent, top]) && { [top]: whole[top] || whole.Id }),
      ...(wasWith(place) && only(place, whole)),
      ...(seller && wasWith([owner]) && only([owner], seller)),
    };
  });
}

/** Goes from the top down, so that parts pass their new values on to their own parts. */
async function goThrough(device: Device, machineIds: readonly string[], placeOf: Rule): Promise<boolean> {
  if (machineIds.length === 0) return false;
  const { fields, updateable: isOpen } = await shareDescribe(packageName("Installed_Product__c"));
  const open = new Set(fields.flatMap(({ name, updateable }) => (updateable ? name : [])));
  const [parent, top] = linksOfMachines() as [string, string];
  if (isOpen === false || !open.has(parent) || !open.has(top)) return false; // only the office may change this
  const wholeOf = (part: Found) => String(part[parent]);
  const read = (column: string, ids: readonly string[]) =>
    device.read<Found>(sql`SELECT *, Id IN (${device.unsent}) AS isUnsent, Id IN (SELECT Id FROM ClientSyncConflict) AS isDisputed
      FROM ${sqlName(packageName("Installed_Product__c"))} WHERE ${sqlName(column)} IN (${ids})`);
  let parts = (await read("Id", machineIds)).filter((machine) => !machineIds.includes(wholeOf(machine)));
  const known = new Map((await read("Id", parts.map(wholeOf))).map((whole) => [whole.Id, whole]));
  const met = new Set<string>();
  let hasMoved = false;
  while (parts.length > 0) {
    for (const part of parts) {
      const whole = known.get(wholeOf(part));
      const place = Object.entries((whole && placeOf(part, whole)) ?? {});
      const isNews = (name: string, value: unknown) =>
        open.has(name) && value !== part.Id && !isSame(value, part[name]);
      const mine = Object.fromEntries(place.filter(([name, value]) => isNews(name, value)));
      const changed = Object.keys(mine);
      if (changed.length > 0) await device.move(part.Id, { base: only(changed, part), mine });
      hasMoved ||= changed.length > 0;
      known.set(part.Id, { ...part, ...mine });
    }
    parts = (await read(parent, parts.map(idOf))).filter(({ Id }) => !met.has(Id));
    for (const { Id } of parts) met.add(Id);
  }
  return hasMoved;
}

function idOf({ Id }: { Id: string }): string {
  return Id;
}

function only(names: readonly string[], machine: FieldValues): FieldValues {
  return Object.fromEntries(names.map((name) => [name, machine[name] ?? ""]));
}
