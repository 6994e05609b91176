/** Writes the query that finds the records of one searched object and counts them. */

import { packageField } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SearchedObject, SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import { inAlphabet } from "../utils/alphabetical-order.ts";
import { columnOfRecord } from "../utils/data/reading/referred-records.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { joinCriteria } from "./criteria.ts";
import { type FieldPath, NAMES, pathTo, referenceAt, shownAt } from "./field-path.ts";
import { holdsKeyword } from "./keyword.ts";
import { logger } from "./logger.ts";
import { sortedFields, sortKey } from "./order.ts";
import type { SearchQuestion } from "./requests.ts";

/**
 * A found record. It also has the value of each shown field, such as "value2", and if that is the name of another
 * record, this record's id as "record2".
 */
export interface FoundRow {
  Id: string;
  conflict: string | null;
  total: number;
  [column: string]: unknown;
}

/** Searches all records first, and reads the shown fields only for those within the limit. */
export function searchStatement(
  object: Readonly<SearchedObject>,
  describe: Readonly<ObjectDescribe>,
  { KeyWord, Operator, RecordLimit = -1, order: chosen }: SearchQuestion,
): Sql {
  const { objectDetails, fields } = object;
  const table = sqlName(objectDetails.objectApiName);
  const searched = fields.filter(isSearched).flatMap((row) => findPath(row, describe) ?? []);
  const logic = packageField(objectDetails, "Parent_Object_Criteria__c") ?? "";
  const matchesKeyword = holdsKeyword(searched, String(KeyWord ?? ""), Operator || "Contains");
  const meetsCriteria = joinCriteria(fields.filter(isCriterion), logic, describe);
  const sorted = sortedFields(object, chosen).flatMap(({ row, direction }) => {
    const path = findPath(row, describe);
    return path ? { key: sortKey(path), direction } : [];
  });
  const sortKeys = sorted.map(({ key }, at) => sql`${key} AS ${sqlName(`key${at}`)}`);
  const order = sorted.map(({ direction }, at) => {
    return sql`${inAlphabet(sqlName(`key${at}`))} ${direction === "DESC" ? sql`DESC` : sql`ASC`}`;
  });
  const inOrder = order.length > 0 ? sql`ORDER BY ${order}` : sql``;

  return sql`SELECT ${[sql`MAIN.Id AS Id`, CONFLICT, sql`total`, ...shownColumns(fields, describe)]} FROM (
      WITH matching AS MATERIALIZED (
        SELECT ${[sql`MAIN.rowid AS place`, ...sortKeys]} FROM ${table} AS MAIN
        WHERE (${matchesKeyword}) AND (${meetsCriteria})
      )
      SELECT *, (SELECT COUNT(*) FROM matching) AS total FROM matching ${inOrder} LIMIT ${RecordLimit}
    ) AS shown JOIN ${table} AS MAIN ON MAIN.rowid = place ${inOrder}`;
}

const TIMES_OF_EVENTS = ["StartDateTime", "EndDateTime", "ActivityDateTime"];
const CONFLICT = sql`${columnOfRecord("ClientSyncConflict", "error_type", sql`MAIN.Id`)} AS conflict`;

export function isShown(row: SearchFieldRow): boolean {
  return packageField(row, "Search_Object_Field_Type__c") === "Result";
}

function isSearched(row: SearchFieldRow): boolean {
  return !isCriterion(row) && packageField(row, "Search_Object_Field_Type__c") === "Search";
}

function isCriterion(row: SearchFieldRow): boolean {
  return Boolean(packageField(row, "Operator__c"));
}

function findPath(row: SearchFieldRow, describe: Readonly<ObjectDescribe>): FieldPath | undefined {
  const path = pathTo(row, describe);
  if (!path) logger().error(`Minor Error: Search field ${packageField(row, "Field_Name__c")} does not exist`);
  return path;
}

function shownColumns(fields: readonly SearchFieldRow[], describe: Readonly<ObjectDescribe>): Sql[] {
  return fields.filter(isShown).flatMap((row, at) => {
    const path = findPath(row, describe);
    if (!path) return [];
    const value = sql`${withoutMidnight(path, describe)} AS ${sqlName(`value${at}`)}`;
    const last = path.lookups.at(-1);
    if (!last || last.table === NAMES) return [value];
    return [value, sql`${columnOfRecord(last.table, "Id", referenceAt(path.lookups))} AS ${sqlName(`record${at}`)}`];
  });
}

/**
 * Returns the SQL that reads a field as it is shown. The times of all-day appointments are shown as dates: the CRM
 * stores them as midnights in GMT, which may be the day before on the technician's clock.
 */
function withoutMidnight(path: FieldPath, { name, fields }: Readonly<ObjectDescribe>): Sql {
  const value = shownAt(path);
  const isTime = name === "Event" && path.lookups.length === 0 && TIMES_OF_EVENTS.includes(path.field);
  if (!isTime || !fields.some((field) => field.name === "IsAllDayEvent")) return value;
  return sql`iif(MAIN.IsAllDayEvent = 'true', substr(${value}, 1, 10), ${value})`;
}
