/** The machine search that the office has configured: one statement for the columns to show and the technician's text. */

import { NUMBER_TYPES } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import {
  NAMES,
  shownAt,
  whereField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/field-path";
import { labelIn, readable } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/choices";
import { inAlphabet } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/alphabetical-order";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import {
  literally,
  matchesTyped,
  numberAsText,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/text-patterns";
import type { SearchField } from "../configuration/explorer-configuration.ts";
import { objectOf } from "../records.ts";
import type { InstalledBaseQuestion } from "../requests.ts";
import { ownedBy } from "../tree/machines.ts";
import { isReachable, momentIn, pathTo, type SearchContext, typeOf } from "./machine-field.ts";
import { prefilter } from "./prefilter.ts";

/**
 * Completes the configured fields first, then builds columns, conditions and order from them.
 * Fields that can't be reached are left out of searching, sorting and restricting, but stay among
 * the columns, where they show null. Their keys and the numbers in the keys of later columns
 * therefore don't change.
 */
export function searchStatement(asked: InstalledBaseQuestion, context: SearchContext): Sql {
  const whole = (fields?: SearchField[] | null) => (fields ?? []).map((field) => completed(field, context));
  const reachable = (fields?: SearchField[] | null) => whole(fields).filter((field) => isReachable(field, context));
  const question = {
    ...asked,
    displayConfig: whole(asked.displayConfig),
    searchFilter: reachable(asked.searchFilter),
    orderConfig: reachable(asked.orderConfig),
    referenceFilter: reachable(asked.referenceFilter),
  };
  const { displayConfig, orderConfig, accountDetail } = question;
  const shown = displayConfig.map((field, at) => sql`${shownText(field, context)} AS ${sqlName(keyOf(field, at))}`);
  const conditions = [
    accountDetail ? ownedBy(accountDetail, sql`MAIN`) : undefined,
    prefilter(question, context),
    holdsText(question, context),
  ];
  // The brackets are needed because a condition may itself be joined by OR, which binds more
  // loosely than the AND between them.
  const where = conditions.flatMap((condition) => (condition ? sql`(${condition})` : []));
  const order = orderConfig.flatMap((field) => sortKey(field, context) ?? []);
  return sql`SELECT ${[sql`MAIN.Id AS Id`, ...(shown.length > 0 ? shown : [sql`MAIN.Name AS Name`])]}
    FROM ${sqlName(objectOf("IB"))} AS MAIN ${where.length > 0 ? sql`WHERE ${joined(where, " AND ")}` : sql``}
    ${order.length > 0 ? sql`ORDER BY ${order}` : sql``}`;
}

/** The office may not have said of what type a machine's own field is, or to what it refers. */
function completed(field: SearchField, context: SearchContext): SearchField {
  const type = describeOf(field, context)?.type ?? "";
  // A reference without a stated object would show its bare id, so it is looked up in the table of
  // known names.
  const referred = field.relatedObjectName || (type === "reference" ? NAMES : "");
  return { ...field, displayType: field.displayType || type, relatedObjectName: referred };
}

/** The name of a result column. It has a number, since the same field may be shown twice. */
export function keyOf({ objectName, fieldName }: SearchField, at: number): string {
  // With `at` 2, the field BillingCity of Account becomes "Account_BillingCity_3". Whoever reads
  // the rows has to count columns from the same list.
  return `${objectName}_${fieldName}_${at + 1}`;
}

function shownText(field: SearchField, context: SearchContext): Sql {
  // The column stays in the result, so that its key exists in every row.
  if (!isReachable(field, context)) return sql`NULL`;
  const value = shownAt(pathTo(field, context));
  if (typeOf(field) === "date") return sql`strftime('%Y-%m-%d', ${value})`;
  if (typeOf(field) !== "datetime") return readable(value, describeOf(field, context));
  // The stored moment is in UTC and 'localtime' moves it to the device's zone:
  // 2026-01-04T23:30:00.000+0000 is shown in Berlin as 2026-01-05 and 00:30:00, with three
  // no-break spaces between.
  return sql`strftime('%Y-%m-%d\u00a0\u00a0\u00a0%H:%M:%S', ${momentIn(value)}, 'localtime')`;
}

/**
 * The texts given to these must already be escaped; the percent signs added here are the only
 * wildcards.
 */
const PATTERNS: Record<string, (text: string) => string> & Record<"contains", (text: string) => string> = {
  contains: (text) => `%${text}%`,
  sw: (text) => `${text}%`,
  ew: (text) => `%${text}`,
  eq: (text) => text,
};

/** Every machine matches if there is no text. Without a field to search, the text is looked for in the machines' names. */
function holdsText(
  { text, searchCondition, searchFilter }: InstalledBaseQuestion,
  context: SearchContext,
): Sql | undefined {
  if (!text) return undefined;
  // A missing or unknown condition falls back to "contains".
  const { [searchCondition?.toLowerCase() ?? ""]: patternFor = PATTERNS.contains } = PATTERNS;
  const pattern = patternFor(literally(text));
  const matches = (column: Sql) => matchesTyped(column, pattern);
  if (!searchFilter?.length) return matches(sql`MAIN.Name`);
  const holds = (field: SearchField) => (column: Sql) => {
    const describe = describeOf(field, context);
    // Numbers are matched in their written form. A choice is matched by its stored value and also
    // by its label, so "fitt" finds "Installed" if that is labelled "Fitted". Fields of other
    // records have no describe here and are matched by the stored value alone.
    const texts = isNumber(field) ? [numberAsText(column)] : [column, ...(describe ? labelIn(column, describe) : [])];
    return joined(texts.map(matches), " OR ");
  };
  // One matching field is enough.
  return joined(
    searchFilter.map((field) => whereField(pathTo(field, context), holds(field))),
    " OR ",
  );
}

const DIRECTIONS: Record<string, Sql> = { Ascending: sql`ASC`, Descending: sql`DESC` };

function sortKey(field: SearchField, context: SearchContext): Sql | undefined {
  // A field with any other sort order, or none, doesn't take part in the sorting.
  const direction = DIRECTIONS[field.sortOrder ?? ""];
  if (!direction) return undefined;
  const value = shownAt(pathTo(field, context));
  // As texts, 10 would sort before 9, hence the cast. Everything else is sorted by the text that
  // the technician reads, so choices follow their labels.
  const key = isNumber(field) ? sql`CAST(${value} AS REAL)` : inAlphabet(readable(value, describeOf(field, context)));
  return sql`${key} ${direction}`;
}

/** The describe of a machine's own field. The explorer doesn't know the labels of other records' choices. */
function describeOf(
  { fieldName, lookupFieldAPIName }: SearchField,
  { fields }: SearchContext,
): DescribedField | undefined {
  // Without the check for a lookup, another record's Name would be taken for the machine's own
  // field of that name.
  return lookupFieldAPIName ? undefined : fields.find(({ name }) => name === fieldName);
}

function isNumber(field: SearchField): boolean {
  // The office may write the type in capitals; `typeOf` gives it in lower case.
  return NUMBER_TYPES.includes(typeOf(field));
}
