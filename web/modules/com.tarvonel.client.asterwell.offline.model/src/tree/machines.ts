/**
 * Which machines the tree shows: at first those at the top, and the parts of a machine when that is opened. The office's
 * filters narrow both.
 */
import { packageName } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { FilterExpression } from "../configuration/explorer-configuration.ts";
import { changeLog } from "../edits/change-log.ts";
import { readRows } from "../read-rows.ts";
import { objectOf, type StoredRecord } from "../records.ts";
import type { Machine } from "../requests.ts";
import { filterCondition } from "../search/filter-condition.ts";
import { readTree, treeFields } from "./hidden-fields.ts";

/**
 * The machines at the top of a customer's tree: all that are the customer's and part of nothing that this tree shows. Without a
 * customer, those of everybody.
 */
export function topLevelMachines(accountId: string | undefined, filters: FilterExpression[] = []): Promise<Machine[]> {
  return readMachines(filters, [
    `(${isTopmost()} ${accountId ? `OR ${isPartOfOthers(accountId)}` : ""} OR (${isFirstOfCircle()}))`,
    ...(accountId ? [ownedBy(accountId, "M")] : []),
  ]);
}

/** Whether the device has no machine of which this one is a part. The office may have deleted it without changing its parts. */
function isTopmost(): Sql {
  return `NOT EXISTS (SELECT 1 FROM ${objectOf("IB")} AS above WHERE above.Id = M.${packageName("Parent__c")})`;
}

/**
 * Whether a customer's machine is built into somebody else's, such as a rented one, which this tree doesn't show. Not if
 * anything above it is the customer's again. The machine's own field for the topmost one may be out of date.
 */
function isPartOfOthers(accountId: string): Sql {
  const isOwned = (machine: string) => ownedBy(accountId, machine);
  // most parts are in the customer's own machines, and needn't be followed
  return `(NOT EXISTS (SELECT 1 FROM ${objectOf("IB")} AS host WHERE host.Id = M.${packageName("Parent__c")} AND ${isOwned("host")})
    AND NOT EXISTS (${allAbove()} SELECT 1 FROM above JOIN ${objectOf("IB")} AS host ON host.Id = above.Id WHERE ${isOwned("host")}))`;
}

/**
 * Whether a machine is part of itself, as when two people have put two machines into each other, and the first of that
 * circle. Nothing leads to them from above, so that one stands at the top.
 */
function isFirstOfCircle(): Sql {
  // the first of a circle comes before its parent: most machines needn't be followed
  return `M.Id COLLATE NOCASE <= M.${packageName("Parent__c")}
    AND M.Id = (${allAbove()} SELECT MIN(Id COLLATE NOCASE) FROM above)`;
}

/** The ids of all machines of which a machine is a part. */
function allAbove(): Sql {
  const parent = packageName("Parent__c");
  return `WITH RECURSIVE above(Id) AS (
    SELECT M.${parent} UNION SELECT machine.${parent} FROM above JOIN ${objectOf("IB")} AS machine ON machine.Id = above.Id)`;
}

/** Whether a machine is the customer's, by its own field or by the place where it stands. */
export function ownedBy(accountId: string, machine: string): Sql {
  const places = `SELECT Id FROM ${objectOf("LOCATION")} WHERE ${packageName("Account__c")} = ${sqlLiteral(accountId)}`;
  const [site, company] = [packageName("Site__c"), packageName("Company__c")];
  return `(${machine}.${site} IN (${places}) OR ${machine}.${company} = ${sqlLiteral(accountId)})`;
}

export function partsOf(machineId: string, filters: FilterExpression[] = []): Promise<Machine[]> {
  return readMachines(filters, [`M.${packageName("Parent__c")} IN (${sqlLiteral(changeLog().allIdsOf(machineId))})`]);
}

export function machinesOf(ids: string[], filters: FilterExpression[] = []): Promise<Machine[]> {
  return readMachines(filters, [`M.Id IN (${sqlLiteral(ids)})`]);
}

/**
 * Those changed last come first, and only with the fields that the tree shows: there may be thousands, with hundreds of
 * fields.
 */
async function readMachines(filters: FilterExpression[], conditions: string[]): Promise<Machine[]> {
  const passing = await conditionsOf(filters);
  const where = (own: string[]) => [...own, ...passing].join(" AND ");
  const [machines, parent] = [objectOf("IB"), packageName("Parent__c")];
  const columns = ["Id", "Name", ...treeFields(machines)].map((name) => `M.${name}`);
  const query = `SELECT ${columns}, EXISTS (SELECT 1 FROM ${machines} WHERE ${where([`${parent} = M.Id`])}) AS hasChild
    FROM ${machines} AS M WHERE ${where(conditions)} ORDER BY M.LastModifiedDate DESC, M.Name COLLATE NOCASE`;
  const rows = await readTree<StoredRecord & { hasChild: unknown }>(query);
  return rows.map((row) => Object.assign(row, { hasChild: Boolean(row.hasChild) }));
}

/** What each filter asks of a machine, as SQL. */
async function conditionsOf(filters: FilterExpression[]): Promise<string[]> {
  if (filters.length === 0) return [];
  const { fields } = await shareDescribe(objectOf("IB"));
  const tables = await readRows<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  const stored = new Set(tables.map(({ name }) => name));
  const known = fields.map(({ name, type: writtenType, referenceTo }) => {
    const type = writtenType?.toLowerCase() ?? "";
    const object = type === "reference" ? referenceTo?.[0] : undefined;
    // of records that are not on the device, the names may be
    return [name.toLowerCase(), { type, object: object && !stored.has(object) ? "SFRecordName" : object }] as const;
  });
  const conditions = filters.map((filter) => filterCondition(filter, new Map(known)));
  return conditions.filter(Boolean).map((condition) => `(${condition})`);
}
