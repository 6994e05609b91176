/** Records that belong to others of their kind: parts of a machine, rooms of a building, branches of a customer. */

import { packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { translateWords } from "#toolkit/core/texts";
import type { ObjectDescribe } from "../../meta-data/describes.ts";
import { execQuery } from "../../query.ts";
import { knownRow } from "../../records/row-as-read.ts";
import { allIdsOf } from "../../sync-data/open-records.ts";
import { storedPart } from "./column-values.ts";
import type { WriteRequest } from "./write-record.ts";

export const tellOfCircle = () => translateWords("This can't belong to itself, or to a part of itself.");

/** Whether the save puts a record below itself, or below one of its own parts. */
export async function belongsToItself(
  { data, type }: WriteRequest,
  { fields }: Readonly<ObjectDescribe>,
): Promise<boolean> {
  const parent = ["ParentId", packageName("Parent__c")].find((name) => fields.some((field) => field.name === name));
  const parentId = parent && storedPart(data[parent]);
  if (!parentId || !data.Id || parentId === knownRow(data)?.[parent]) return false;
  return isAbove(type, parent, allIdsOf(data.Id), allIdsOf(String(parentId)));
}

/**
 * Whether one record is the other, or is somewhere above it. Each may have several ids: while a sync replaces an id,
 * some records refer to the new one and the row still has the old.
 */
export async function isAbove(
  objectName: string,
  parentField: string,
  recordIds: readonly string[],
  otherIds: readonly string[],
  idsOf = allIdsOf,
): Promise<boolean> {
  const above = new Set(otherIds);
  let found: string[];
  do {
    found = await readAbove(objectName, parentField, [...above]);
    for (const id of found.flatMap(idsOf)) above.add(id);
  } while (above.size > found.length);
  return recordIds.some((id) => above.has(id));
}

/** Reads the ids of the given records and of all records above them. */
async function readAbove(objectName: string, parentField: string, ids: readonly string[]): Promise<string[]> {
  const [table, parent] = [sqlName(objectName), sqlName(parentField)];
  const query = sql`SELECT Id FROM (WITH RECURSIVE above(Id) AS (
      SELECT * FROM (VALUES ${ids.map((id) => sql`(${id})`)})
      UNION SELECT record.${parent} FROM above JOIN ${table} AS record ON record.Id = above.Id WHERE record.${parent} <> '')
    SELECT Id FROM above)`;
  return (await execQuery<{ Id: string }>({ query })).map(({ Id }) => Id);
}
