/**
 * Which machines the tree shows: first those at the top, and a machine's parts when it is opened. The office's filters restrict
 * both.
 */
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { FilterExpression } from "../configuration/explorer-configuration.ts";
import { changeLog } from "../edits/change-log.ts";
import { readRows } from "../read-rows.ts";
import { columnOf, objectOf, type StoredRecord, tableOf } from "../records.ts";
import type { Machine } from "../requests.ts";
import { filterCondition } from "../search/filter-condition.ts";
import { readTree } from "./hidden-fields.ts";

/**
 * The machines at the top of a customer's tree: all that belong to the customer and are part of nothing that this tree shows.
 * Without a customer, those of all customers.
 */
export function topLevelMachines(
  accountId: string | undefined,
  filters?: FilterExpression[],
  fields?: readonly string[],
): Promise<Machine[]> {
  const isAtTop = [isTopmost(), ...(accountId ? [isPartOfOthers(accountId)] : []), sql`(${isFirstOfCircle()})`];
  const conditions = [sql`(${joined(isAtTop, " OR ")})`, ...(accountId ? [ownedBy(accountId, sql`M`)] : [])];
  return readMachines(conditions, filters, fields);
}

/**
 * Whether the machine is part of no other machine on the device. The office may have deleted the one above without changing its
 * parts.
 */
function isTopmost(): Sql {
  return sql`NOT EXISTS (SELECT 1 FROM ${tableOf("IB")} AS above WHERE above.Id = M.${columnOf("Parent__c")})`;
}

/**
 * Whether a customer's machine is part of somebody else's, such as a rented one, which this tree doesn't show. False if any
 * machine above it belongs to the customer again. The machine's own field for the topmost machine isn't used, since it may be
 * out of date.
 */
function isPartOfOthers(accountId: string): Sql {
  const [machines, isOwned] = [tableOf("IB"), ownedBy(accountId, sql`host`)];
  // a quick check first: most parts are directly in one of the customer's own machines
  return sql`(NOT EXISTS (SELECT 1 FROM ${machines} AS host WHERE host.Id = M.${columnOf("Parent__c")} AND ${isOwned})
    AND NOT EXISTS (${allAbove()} SELECT 1 FROM above JOIN ${machines} AS host ON host.Id = above.Id WHERE ${isOwned}))`;
}

/**
 * Whether a machine is part of itself, as when two people have put two machines into each other, and is the first of that
 * circle. No machine above leads to the circle, so its first machine is shown at the top.
 */
function isFirstOfCircle(): Sql {
  // a quick check first: the first machine of a circle sorts before its parent
  return sql`M.Id COLLATE NOCASE <= M.${columnOf("Parent__c")}
    AND M.Id = (${allAbove()} SELECT MIN(Id COLLATE NOCASE) FROM above)`;
}

/** The ids of all machines above a machine. */
function allAbove(): Sql {
  const parent = columnOf("Parent__c");
  return sql`WITH RECURSIVE above(Id) AS (SELECT M.${parent}
    UNION SELECT machine.${parent} FROM above JOIN ${tableOf("IB")} AS machine ON machine.Id = above.Id)`;
}

/** Whether a machine belongs to the customer, by its own field or by its place. */
export function ownedBy(accountId: string, machine: Sql): Sql {
  const places = sql`SELECT Id FROM ${tableOf("LOCATION")} WHERE ${columnOf("Account__c")} = ${accountId}`;
  const [site, owner] = [columnOf("Site__c"), columnOf("Company__c")];
  return sql`(${machine}.${site} IN (${places}) OR ${machine}.${owner} = ${accountId})`;
}

export function partsOf(
  machineId: string,
  filters?: FilterExpression[],
  fields?: readonly string[],
): Promise<Machine[]> {
  return readMachines([sql`M.${columnOf("Parent__c")} IN (${changeLog().allIdsOf(machineId)})`], filters, fields);
}

export function machinesOf(ids: string[], filters?: FilterExpression[]): Promise<Machine[]> {
  return readMachines([sql`M.Id IN (${ids})`], filters);
}

/** The latest changes come first. */
async function readMachines(
  conditions: Sql[],
  filters: FilterExpression[] = [],
  fields?: readonly string[],
): Promise<Machine[]> {
  const passing = await conditionsOf(filters);
  const where = (own: Sql[]) => joined([...own, ...passing], " AND ");
  const [machines, parent] = [tableOf("IB"), columnOf("Parent__c")];
  const columns = fields ? ["Id", "Name", ...fields].map((name) => sql`M.${sqlName(name)}`) : sql`M.*`;
  const parts = sql`SELECT 1 FROM ${machines} WHERE ${where([sql`${parent} = M.Id`])}`;
  const query = sql`SELECT ${columns}, EXISTS (${parts}) AS hasChild
    FROM ${machines} AS M WHERE ${where(conditions)} ORDER BY M.LastModifiedDate DESC, M.Name COLLATE NOCASE`;
  const rows = await readTree<StoredRecord & { hasChild: unknown }>(query);
  return rows.map((row) => Object.assign(row, { hasChild: Boolean(row.hasChild) }));
}

/** The filters as SQL conditions on a machine. */
async function conditionsOf(filters: FilterExpression[]): Promise<Sql[]> {
  if (filters.length === 0) return [];
  const { fields } = await shareDescribe(objectOf("IB"));
  const tables = await readRows<{ name: string }>(sql`SELECT name FROM sqlite_master WHERE type = 'table'`);
  const stored = new Set(tables.map(({ name }) => name));
  const known = fields.map(({ name, type: writtenType, referenceTo }) => {
    const type = writtenType?.toLowerCase() ?? "";
    const object = type === "reference" ? referenceTo?.[0] : undefined;
    // the device may know the names of records that it doesn't have
    return [name.toLowerCase(), { type, object: object && !stored.has(object) ? "SFRecordName" : object }] as const;
  });
  const conditions = filters.flatMap((filter) => filterCondition(filter, new Map(known)) ?? []);
  return conditions.map((condition) => sql`(${condition})`);
}
