/** How records belong together: machines have machines as parts, and are in places that are part of others. */

import { packageName } from "#lib/utils";
import { joined, sql } from "#lib/utils/sql";
import { isAbove } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/own-parts";
import { execQuery, readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { wasDeleted } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { changeLog, currentIdOf } from "../edits/change-log.ts";
import { columnOf, type NodeType, objectOf, tableOf } from "../records.ts";
import type { Ancestor, SaveQuestion, Values } from "../requests.ts";
import { storedFields } from "./hidden-fields.ts";

export interface Member {
  Id: string;
  nodeType: NodeType;
}

export const LINKS: [below: NodeType, field: string, above: NodeType][] = [
  ["LOCATION", "Parent__c", "LOCATION"],
  ["SUBLOCATION", "Location__c", "LOCATION"],
  ["SUBLOCATION", "Parent__c", "SUBLOCATION"],
  ["IB", "Site__c", "LOCATION"],
  ["IB", "Sub_Location__c", "SUBLOCATION"],
  ["IB", "Parent__c", "IB"],
];

/**
 * A record, which comes first, and everything below it on the device, including records that the tree doesn't show. The ids are
 * the current ones, since the org may have given new records other ids after the tree was drawn.
 */
export async function familyOf(first: Member): Promise<Member[]> {
  if (!first.Id) throw new Error("Only a record with an id can have others below it");
  const { allIdsOf } = changeLog();
  const stored = await storedFields();
  const links = LINKS.filter(([below, field]) => stored.has(`${objectOf(below)}.${packageName(field)}`));
  const members = new Map<string, Member>();
  const add = ({ Id, nodeType }: Member) => {
    for (const id of allIdsOf(Id)) members.set(id, { Id: id, nodeType });
  };
  add(first);
  let found: Member[];
  do {
    found = await readFamily([...members.values()], links);
    found.forEach(add);
  } while (members.size > found.length); // while a sync replaces an id, some records still refer to the old one
  const current = [...members.values()].map((member) => ({ ...member, Id: currentIdOf(member.Id) }));
  return [...new Map(current.map((member) => [member.Id, member])).values()];
}

/** Whether a record has just been moved into itself or into something below it. */
export async function belongsToItself({ objectName, record, asRead }: Placed): Promise<boolean> {
  const link = LINKS.find(([below, , above]) => below === above && objectOf(below) === objectName);
  if (!link) return false;
  const field = packageName(link[1]);
  const parentId = record[field];
  if (!parentId || parentId === asRead?.[field]) return false;
  const { allIdsOf } = changeLog();
  return isAbove(objectName, field, allIdsOf(record.Id), allIdsOf(String(parentId)), allIdsOf);
}

/** Fails if the record would stand in a new place or machine that has just been deleted: no sync could ever send it. */
export function refuseDeletedPlace(record: Values): void {
  const places = LINKS.map(([, field]) => String(record[packageName(field)] ?? ""));
  const gone = places.find((id) => isLocalId(id) && wasDeleted(id));
  if (gone) throw new Error(`${gone} has just been deleted`);
}

type Placed = Pick<SaveQuestion, "objectName" | "record" | "asRead">;

function readFamily(members: Member[], links: typeof LINKS): PromiseLike<Member[]> {
  const first = members.map(({ Id, nodeType }) => sql`(${[Id, nodeType]})`);
  const steps = links.map(([below, field, above]) => {
    const isInside = sql`record.${columnOf(field)} = family.Id AND family.nodeType = ${above}`;
    return sql`UNION SELECT record.Id, ${below}
      FROM family JOIN ${tableOf(below)} AS record ON ${isInside}`;
  });
  const query = sql`SELECT * FROM (
    WITH RECURSIVE family(Id, nodeType) AS (SELECT * FROM (VALUES ${first}) ${joined(steps, " ")})
    SELECT * FROM family)`;
  return execQuery<Member>({ query });
}

/** From the machine up to the topmost one. While a sync replaces an id, rows on the way may still have the old one. */
export async function ancestorsOf(machineId: string): Promise<Ancestor[]> {
  const { allIdsOf } = changeLog();
  const way = await readAncestors(allIdsOf(machineId));
  for (let last = way.at(-1); last; ) {
    const { ids, level } = last;
    const met = new Set(way.map((each) => each.ids));
    const [, ...above] = await readAncestors(allIdsOf(ids).filter((id) => id !== ids));
    const further = above.filter((each) => !met.has(each.ids));
    way.push(...further.map((each) => ({ ...each, level: each.level + level - 1 })));
    last = further.length > 0 ? way.at(-1) : undefined;
  }
  return way;
}

/** One of the device's ids may be the beginning of another, so `met` has a blank on both sides of each. */
async function readAncestors(machineIds: string[]): Promise<Ancestor[]> {
  if (machineIds.length === 0) return [];
  const [machines, parent] = [tableOf("IB"), sql`machine.${columnOf("Parent__c")}`];
  const [account, site] = [columnOf("Company__c"), columnOf("Site__c")];
  const query = sql`SELECT ids, level, account, site FROM (WITH RECURSIVE above(ids, level, account, site, met) AS (
      SELECT Id, 1, ${account}, ${site}, ' ' || Id || ' ' FROM ${machines}
      WHERE Id IN (${machineIds})
      UNION ALL SELECT ${parent}, level + 1, machine.${account}, machine.${site}, met || ${parent} || ' '
      FROM above JOIN ${machines} AS machine ON machine.Id = above.ids
      WHERE ${parent} <> '' AND instr(met, ' ' || ${parent} || ' ') = 0)
    SELECT * FROM above) ORDER BY level`;
  return readOrRetry<Ancestor>({ query });
}
