/**
 * The explorer's statements name places, machines and some of their fields even if the technician may not see them. This module
 * makes sure that such statements still work.
 */

import { KLOR, packageName } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { type Table, tables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery, readOrRetry, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { type NodeType, objectOf } from "../records.ts";
import { storedAmong } from "../stored-tables.ts";

const NODES: NodeType[] = ["LOCATION", "SUBLOCATION", "IB"];

export function fieldsLookedAt(objectName: string): DescribedField[] {
  const [, table] = Object.entries<Table>(tables).find(([name]) => inNamespace(name) === objectName) ?? [];
  return Object.entries(table?.columns ?? {}).map(([field, { sftype: type, referenceTo = [] }]) => {
    const name = inNamespace(field);
    return { name, label: name, type, dataType: type, referenceTo: referenceTo.map(inNamespace) } as DescribedField;
  });
}

/** The fields that the tree needs to place a record and to show a machine. */
export function treeFields(objectName: string): string[] {
  const others = ["GearlensTemplate__c", "IsSwapped__c", "Serial_Lot_Number__c"].map(packageName);
  return fieldsLookedAt(objectName).flatMap(({ name, type }) =>
    type === "reference" || others.includes(name) ? name : [],
  );
}

export function inNamespace(name: string): string {
  return name.replace(/^ZAVAZ__/, `${KLOR.OrgNamespace}__`);
}

/** Adds an empty column to the application's tables for each hidden field that the tree needs. */
export async function makeRoomForHiddenFields(): Promise<void> {
  const stored = await storedFields();
  const objects = NODES.map(objectOf).filter((object) => stored.has(`${object}.Id`));
  const additions = objects.flatMap((object) =>
    treeFields(object)
      .filter((name) => !stored.has(`${object}.${name}`))
      .map((name) => sql`ALTER TABLE ${sqlName(object)} ADD COLUMN ${sqlName(name)} VARCHAR DEFAULT '' COLLATE NOCASE`),
  );
  if (additions.length > 0) await runAsOne(additions);
}

/**
 * Reads machines or places. An object that the technician may not see has no table, and counts as empty here. The table isn't
 * created, because a missing table tells the sync to fetch all records once the technician may see them.
 */
export async function readTree<Row extends object = SqlRow>(query: Sql): Promise<Row[]> {
  try {
    return await readOrRetry<Row>({ query });
  } catch (reason) {
    const objects = NODES.map(objectOf);
    const stored = await storedAmong(objects);
    const empty = objects.filter((object) => !stored.includes(object)).map(emptyTable);
    if (empty.length === 0) throw reason;
    return execQuery<Row>({ query: sql`SELECT * FROM (WITH ${empty} ${query})` });
  }
}

function emptyTable(object: string): Sql {
  const columns = fieldsLookedAt(object).map(({ name }) => sql`NULL AS ${sqlName(name)}`);
  return sql`${sqlName(object)} AS (SELECT ${columns} WHERE 0)`;
}

/** The columns of machines and places, as "object.field". Those that the technician may not see are missing. */
export async function storedFields(): Promise<ReadonlySet<string>> {
  const query = sql`SELECT objects.name || '.' || fields.name AS field
    FROM sqlite_master AS objects, pragma_table_info(objects.name) AS fields
    WHERE objects.name IN (${NODES.map(objectOf)})`;
  return new Set((await execQuery<{ field: string }>({ query })).map(({ field }) => field));
}
