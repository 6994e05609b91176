/**
 * A part shares its topmost machine and its place with the machine that it belongs to. If somebody moves that machine, these
 * fields change in all of its parts, though nobody has said anything about the parts themselves. So the technician isn't asked
 * about them: whoever has taken a part out of its machine, or put it into another one, has said where it is. If both sides have
 * moved the machine, its parts follow it once the technician has decided about that: see `moved-machines.ts`.
 */

import { packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { FieldValues } from "./change.ts";
import { type Edit, isSame, type Kind } from "./merge.ts";
import { type Device, linksOfMachines, type Machine } from "./moved-machines.ts";

/** A part and its machine, as they are on the device. */
export interface Part {
  part: Machine;
  whole: Machine & { isUnsent?: number };
}

/** Finds those of the machines that are parts with unsent changes. */
export async function readParts(
  { read, unsent }: Pick<Device, "read" | "unsent">,
  machineIds: readonly string[],
): Promise<Map<string, Part>> {
  if (machineIds.length === 0) return new Map();
  const [machines, parent] = [packageName("Installed_Product__c"), linksOfMachines()[0]!];
  const isEdited = sql`Id IN (${machineIds}) AND Id IN (${unsent})`;
  // in one statement, since the technician may be moving the machine right now
  const found = await read<Part["whole"]>(sql`SELECT *, Id IN (${unsent}) AS isUnsent FROM ${sqlName(machines)}
    WHERE ${isEdited} OR Id IN (SELECT ${sqlName(parent)} FROM ${sqlName(machines)} WHERE ${isEdited})`);
  const known = new Map(found.map((machine) => [machine.Id, machine]));
  return new Map(
    found.flatMap((part) => {
      const whole = known.get(String(part[parent]));
      return whole ? [[part.Id, { part, whole }]] : [];
    }),
  );
}

/** Says whose values count in these fields. Others are merged as usual. */
export function kindsOfLinks(edits: readonly Edit[], theirs: FieldValues, known?: Part): Record<string, Kind> {
  const [parent, top, ...place] = linksOfMachines() as [string, string, string, string];
  const isNews = (name: string, before?: FieldValues) =>
    Boolean(before && name in before && name in theirs && !isSame(before[name], theirs[name]));
  const kindOf = (names: string[], kind: Kind) => Object.fromEntries(names.map((name) => [name, kind]));
  const own = edits.find(({ base, mine }) => parent in base && !isSame(base[parent], mine[parent]));
  const following = edits.find(({ base }) => top in base);
  const isPutElsewhere = isNews(parent, own ? own.base : known?.part);
  if (own) return isNews(top, following?.base) && !isPutElsewhere ? kindOf([top, ...place], "mine") : {};
  if (!known) return {};
  const { part, whole } = known;
  // a machine that only moves to another place remains the topmost one
  const before = following?.base ?? (whole.isUnsent && part);
  if (!before || !(isNews(top, before) || isPutElsewhere)) return {};
  if (!isSame(part[top], whole[top] || whole.Id)) return {}; // somebody has typed it into the part
  return kindOf([top, ...place.filter((name) => isSame(part[name], whole[name]))], "theirs");
}
