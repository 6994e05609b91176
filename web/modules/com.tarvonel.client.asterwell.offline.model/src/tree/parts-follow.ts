import { packageName } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  forgettingSold,
  notingSold,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/sold-parts";
import { changeLog, currentIdOf } from "../edits/change-log.ts";
import type { Edit } from "../edits/planned-edit.ts";
import { type NodeType, objectOf, type StoredRecord } from "../records.ts";
import type { Values } from "../requests.ts";
import { ancestorsOf, familyOf } from "./family.ts";
import { readTree } from "./hidden-fields.ts";

/** The fields that a machine's parts share with it. */
const PLACE = ["Site__c", "Sub_Location__c"];

/**
 * Returns the edit, and the edits that follow from it for the machine's parts: they move with the machine, and all refer to its
 * topmost machine. If the machine gets another owner, so do those of its parts that had the same owner before.
 */
export async function withParts(edit: Edit): Promise<Edit[]> {
  if (edit.objectName !== objectOf("IB")) return [edit];
  const { Id, ...changed } = await wholePlace(edit.values);
  const place = Object.entries(changed).filter(([name]) => PLACE.map(packageName).includes(name));
  const [parent, top, owner] = ["Parent__c", "Top_Level__c", "Company__c"].map(packageName) as [string, string, string];
  const isElsewhere = parent in changed;
  if (place.length === 0 && !isElsewhere && !(owner in changed)) return [edit];
  const topmost = changed[parent] ? await topmostOf(String(changed[parent])) : "";
  const [, ...parts] = await familyOf({ Id, nodeType: "IB" });
  const owners = owner in changed ? await ownersOf([Id, ...parts.map((part) => part.Id)]) : new Map();
  const seller = owners.get(currentIdOf(Id));
  return [
    { ...edit, values: { ...changed, Id, ...(isElsewhere && { [top]: topmost }) } },
    ...parts.map((part) => ({
      objectName: objectOf("IB"),
      operation: "update" as const,
      values: {
        ...Object.fromEntries(place),
        ...(isElsewhere && { [top]: topmost || Id }),
        // the other parts belong to somebody else, such as rented ones, and keep their owner
        ...(owner in changed && owners.get(part.Id) === seller && { [owner]: changed[owner] }),
        Id: part.Id,
      },
    })),
  ];
}

/** Notes who has got another owner by the edits that `withParts` returns. Run the statements in the transaction that writes the edits. */
export function notingSale([edit, ...parts]: readonly Edit[]): Sql[] {
  const isSold = ({ objectName, values }: Edit) => objectName === objectOf("IB") && packageName("Company__c") in values;
  if (!edit || !isSold(edit)) return [];
  const id = currentIdOf(edit.values.Id);
  return [forgettingSold(id), ...parts.filter(isSold).flatMap(({ values }) => notingSold(currentIdOf(values.Id), id))];
}

/** The owners of machines, by machine id. */
async function ownersOf(machineIds: readonly string[]): Promise<Map<string, string>> {
  const Id = machineIds.flatMap(changeLog().allIdsOf);
  const rows = await readTree<StoredRecord>(selectFrom(objectOf("IB"), { Id }));
  return new Map(rows.map((row) => [currentIdOf(row.Id), String(row[packageName("Company__c")] ?? "")]));
}

/**
 * Completes a machine's place if the page changed only one of its fields. A machine that is put into another one gets the place
 * of that machine. One that is put into a sub-location gets the location of that. One that is put into another location leaves
 * its sub-location.
 */
async function wholePlace(values: Edit["values"]): Promise<Edit["values"]> {
  const [site, part, parent] = [...PLACE, "Parent__c"].map(packageName) as [string, string, string];
  if (site in values || !(parent in values || part in values)) return leavingPart(values);
  const machine = await readNode("IB", values.Id);
  const isChanged = (name: string) => values[name] && !isSame(values[name], machine?.[name]);
  if (isChanged(parent) && !(part in values)) {
    const whole = await readNode("IB", values[parent]);
    if (whole?.[site]) return { ...values, [site]: whole[site], [part]: whole[part] ?? "" };
  }
  const location = isChanged(part) && (await readNode("SUBLOCATION", values[part]))?.[packageName("Location__c")];
  return location ? { ...values, [site]: location } : values;
}

/** Clears the sub-location if it belongs to another location. */
async function leavingPart(values: Edit["values"]): Promise<Edit["values"]> {
  const [site, part] = PLACE.map(packageName) as [string, string];
  if (!(site in values) || part in values) return values;
  const machine = await readNode("IB", values.Id);
  if (!machine?.[part] || isSame(machine[site], values[site])) return values;
  const location = (await readNode("SUBLOCATION", machine[part]))?.[packageName("Location__c")];
  return isSame(location, values[site]) ? values : { ...values, [part]: "" };
}

function isSame(place: Values[string], other: Values[string]): boolean {
  return currentIdOf(String(place ?? "")) === currentIdOf(String(other ?? ""));
}

async function readNode(nodeType: NodeType, id: Values[string]): Promise<Values | undefined> {
  return (await readTree<Values>(selectFrom(objectOf(nodeType), { Id: changeLog().allIdsOf(String(id)) })))[0];
}

/**
 * Gives a machine that is put into another one, or into a sub-location, the location of that. It is taken from the record above:
 * the tree may not show locations, and may not know yet that the other machine is elsewhere by now.
 */
export async function withSite<Machine extends Values>(machine: Machine): Promise<Machine> {
  const [site, parent, part] = ["Site__c", "Parent__c", "Sub_Location__c"].map(packageName) as [string, string, string];
  const above = machine[parent] || machine[part];
  if (!above || (machine[site] && !machine[parent])) return machine;
  const [table, field] = machine[parent]
    ? [objectOf("IB"), site]
    : [objectOf("SUBLOCATION"), packageName("Location__c")];
  const [row] = await readTree<Values>(selectFrom(table, { Id: changeLog().allIdsOf(String(above)) }));
  if (!row?.[field]) return machine;
  const hasPart = machine[parent] && row[part] !== undefined;
  return { ...machine, [site]: row[field], ...(hasPart && { [part]: row[part] ?? "" }) };
}

/** Returns the given machine itself if the device doesn't have it, since a lookup also finds machines in the org. */
async function topmostOf(machineId: string): Promise<string> {
  return (await ancestorsOf(machineId)).at(-1)?.ids ?? machineId;
}
