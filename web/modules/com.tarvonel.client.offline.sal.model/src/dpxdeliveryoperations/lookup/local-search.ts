import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { labelIn } from "../../dpxsearchutils/choices.ts";
import { inAlphabet } from "../../utils/alphabetical-order.ts";
import { referredName } from "../../utils/data/reading/referred-records.ts";
import { getNameField } from "../../utils/meta-data/object-maps.ts";
import { allIdsOf } from "../../utils/sync-data/open-records.ts";
import { isText, matchesTyped } from "../../utils/text-patterns.ts";
import { logger } from "../logger.ts";
import type { LookupQuestion, SearchOperator } from "../lookup.ts";
import { readOrRetry } from "../query.ts";
import { findColumn } from "./criteria/columns.ts";
import type { Criteria } from "./criteria/criteria.ts";
import { toSql } from "./criteria/sql.ts";
import type { AppliedFilter, Filters } from "./filters.ts";
import { type FoundRow, relatedNameColumn } from "./found-records.ts";
import type { NamedSearch } from "./named-search.ts";

/** "%" and "_" in a keyword are the technician's own wildcards. */
const MATCHES: Record<SearchOperator, (column: Sql, keyword: string) => Sql> = {
  contains: (column, keyword) => matchesTyped(column, `%${patternOf(keyword)}%`),
  sw: (column, keyword) => matchesTyped(column, `${patternOf(keyword)}%`),
  ew: (column, keyword) => matchesTyped(column, `%${patternOf(keyword)}`),
  eq: isText,
};

const MISSING = /no such (?:column|table): (?:MAIN\.)?(\S+)/;

function patternOf(keyword: string): string {
  return keyword.replaceAll("\\", "\\\\");
}

/** Finds nothing if the office's filters ask for a field or an object that the device doesn't have. `missing` is its name. */
export async function searchDevice(statement: Sql): Promise<{ rows: FoundRow[]; missing?: string }> {
  try {
    return { rows: await readOrRetry({ query: statement }) };
  } catch (reason) {
    logger().error(`ERROR IN _getLUPSearchResultsError: ${reason}`);
    return { rows: [], missing: missingIn(reason) };
  }
}

/** The name of the field or object that the device lacks, if a statement has failed because of it. */
export function missingIn(reason: unknown): string | undefined {
  return MISSING.exec(String(reason))?.[1];
}

/**
 * Selects records, with the names of the records that they refer to. If the limit cuts some off, the first ones by name
 * are kept: the screen sorts by name, so a random selection would look complete.
 */
export async function lookupStatement(
  question: LookupQuestion,
  search: NamedSearch,
  filters: Filters,
  limit: number,
): Promise<Sql> {
  const { ObjectName, RecordId } = question;
  const references = search.brought.flatMap(({ field }) => (field.type === "reference" ? field : []));
  const names = references.map((field) => {
    return sql`${referredName(field, sql`MAIN.${sqlName(field.name)}`)} AS ${sqlName(relatedNameColumn(field.name))}`;
  });
  const criteria = [contextOf(question), filters.preFilter?.criteria, ...filters.switchedOn.map(membershipOf)];
  const conditions = await Promise.all([
    ...criteria.map((each) => each && toSql(each, ObjectName, filters.placeholders)),
    keywordCondition(question, search),
    RecordId ? sql`MAIN.Id IN (${allIdsOf(RecordId)})` : undefined,
  ]);
  const given = conditions.flatMap((condition) => condition ?? []);
  const name = await findColumn(ObjectName, getNameField(ObjectName));
  const order = name.type ? sql`ORDER BY ${inAlphabet(name.stored)}` : sql``;
  return sql`SELECT ${[sql`MAIN.*`, ...names]} FROM ${sqlName(ObjectName)} AS MAIN
    WHERE ${joined(given, " AND ")} ${order} LIMIT ${limit}`;
}

/** Limits the search to records that fit another field of the page, such as the contacts of its customer. */
function contextOf({ field, LookupContext, LookupQueryField }: LookupQuestion): Criteria | undefined {
  if (!field || !LookupQueryField || LookupContext === null || LookupContext === undefined) return undefined;
  const value = { kind: "text" as const, text: String(LookupContext) };
  return { kind: "comparison", field: LookupQueryField, operator: "=", value };
}

function membershipOf({ filterObject: object, lookupField: field, criteria }: AppliedFilter): Criteria | undefined {
  return criteria && { kind: "membership", field: "Id", operator: "IN", among: { field, object, criteria } };
}

async function keywordCondition(
  { KeyWord, SearchOperator = "contains", ObjectName }: LookupQuestion,
  { searched, shown, filters }: NamedSearch,
): Promise<Sql | undefined> {
  if (!KeyWord) return undefined;
  // search what the rows show: the names of referenced records, and the labels of choices
  const columns = searched.flatMap(({ field }) => {
    const column = sql`MAIN.${sqlName(field.name)}`;
    if (field.type === "reference") return referredName(field, column);
    return [column, ...labelIn(column, field)];
  });
  // if a filter selects record types, the keyword may be the name of a type
  const isByType = filters.some((filter) => {
    return filter.rule_type === "SRCH_OBJECT" && filter.parent_object_criteria?.includes("RecordType.Name");
  });
  if (isByType && ![...searched, ...shown].some(({ field }) => field.name === "RecordTypeId")) {
    columns.push((await findColumn(ObjectName, "RecordType.Name")).stored);
  }
  const isLocalId = KeyWord.includes("_local_");
  if (isLocalId) columns.push(sql`MAIN.Id`);
  const keyword = isLocalId ? KeyWord.replaceAll(" ", "") : KeyWord;
  const matches = columns.map((column) => MATCHES[SearchOperator](column, keyword));
  return sql`(${joined(matches, " OR ")})`;
}
