import { packageName, withFallback } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { getIdForTable, getNameField, getTableForId, isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { execQuery, type Query } from "../utils/query.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { logger } from "./logger.ts";

/** The details of a work order or case that the calendar shows with its events. */
export interface RelatedRecord {
  Id: string;
  name?: string;
  account?: string;
  serviceLevel?: string;
  street?: string;
  city?: string;
  state?: string;
  country?: string;
  zip?: string;
  priority?: string;
}

type Columns = Partial<Record<keyof RelatedRecord, string>>;

/** Values by record id. Finds them by the device's own id as well as by the server's. */
export class ById<Value> {
  readonly #values = new Map<string, Value>();

  constructor(entries: Iterable<readonly [id: string, value: Value]>) {
    for (const [id, value] of entries) this.#values.set(currentIdOf(id), value);
  }

  get(id: unknown): Value | undefined {
    return id ? this.#values.get(currentIdOf(String(id))) : undefined;
  }
}

export async function readRelatedRecords(ids: readonly string[]): Promise<ById<RelatedRecord>> {
  const workOrder: Columns = {
    name: "Name",
    account: packageName("Company__c"),
    serviceLevel: packageName("SLA_Terms__c"),
    street: packageName("Street__c"),
    city: packageName("City__c"),
    state: packageName("State__c"),
    country: packageName("Country__c"),
    zip: packageName("Zip__c"),
    priority: packageName("Priority__c"),
  };
  const supportCase: Columns = {
    name: "CaseNumber",
    account: "AccountId",
    serviceLevel: packageName("SLA_Terms__c"),
    priority: "Priority",
  };
  const records = await Promise.all([
    readColumns(packageName("Service_Order__c"), workOrder, ids),
    readColumns("Case", supportCase, ids),
  ]);
  return new ById(records.flat().map((record) => [record.Id, record]));
}

/** Reads which records have an open "conflict" or "error" from the last sync. */
export async function readConflicts(ids: readonly string[]): Promise<ById<string>> {
  const query = sql`SELECT Id, error_type FROM ClientSyncConflict WHERE Id IN (${everyIdOf(ids)})`;
  const rows = await readRows<{ Id: string; error_type: string }>({ query });
  return new ById(rows.map(({ Id, error_type }) => [Id, error_type]));
}

/** Reads the names of records: from their own tables if they are on the device, or else the names that the server has sent. */
export async function readNames(ids: readonly string[]): Promise<ById<string>> {
  const objects = new Set(ids.flatMap((id) => getTableForId(id) ?? []));
  const tables = [...objects].filter((object) => isTableInDatabase(object));
  logger().info(`COUNT: ${tables.length}`);
  // if not a single id has an object, the fault is in the lookup and not in the ids
  const isLookupBroken = ids.length > 0 && objects.size === 0;
  if (isLookupBroken) logger().error("Failed call to getTableForId from __getDisplayNames");
  const sources = [["SFRecordName", "Name"], ...tables.map((table) => [table, getNameField(table)])];
  // one query each, so that an object without such a field doesn't cost the others their names
  const answers = sources.map(([table, field]) => {
    const query = sql`SELECT Id, ${sqlName(field!)} AS name FROM ${sqlName(table!)}
      WHERE Id IN (${everyIdOf(ids)})`;
    return readRows<{ Id: string; name: string }>({ query });
  });
  const rows = (await Promise.all(answers)).flat();
  return new ById(rows.filter(({ name }) => name).map(({ Id, name }) => [Id, name]));
}

/** Reads the names of the customers that work orders and cases are for, by the id of the order or case. */
export async function readCustomers(ids: readonly string[]): Promise<ById<string>> {
  if (ids.length === 0) return new ById([]);
  const related = await readRelatedRecords(ids);
  const accountOf = (id: string) => related.get(id)?.account;
  const names = await readNames(ids.flatMap((id) => accountOf(id) || []));
  return new ById(ids.map((id) => [id, names.get(accountOf(id)) ?? ""]));
}

/** Returns no rows if the query fails, so that the technician still sees the appointments. */
export function readRows<Row extends object>(query: Query<Row>): PromiseLike<Row[]> {
  return withFallback(execQuery<Row>(query), (reason) => {
    logger().error(`The calendar does without some data: ${reason}`);
    return [];
  });
}

/** Reads the given columns, except for those that the org's object lacks. */
async function readColumns(objectName: string, columns: Columns, ids: readonly string[]): Promise<RelatedRecord[]> {
  if (!getIdForTable(objectName)) {
    logger().warning(`Unable to get ObjectDescribe of ${objectName.replace(/^.+?__(.+)__c$/, "$1")}`);
    return []; // the table may still exist after the technician has lost the right to see the object
  }
  const { fields } = await shareDescribe(objectName);
  const known = Object.entries(columns).filter(([, column]) => fields.some(({ name }) => name === column));
  const selected = known.map(([name, column]) => sql`${sqlName(column)} AS ${sqlName(name)}`);
  const query = sql`SELECT ${[sql`Id`, ...selected]} FROM ${sqlName(objectName)}
    WHERE Id IN (${everyIdOf(ids)})`;
  return readRows<RelatedRecord>({ query });
}

function everyIdOf(ids: readonly string[]): string[] {
  return ids.flatMap(allIdsOf);
}
