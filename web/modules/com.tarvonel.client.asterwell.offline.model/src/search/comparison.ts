/** The comparisons of the office's filters and searches, in SQL. */
import { joined, type Sql, sql } from "#lib/utils/sql";
import {
  isText,
  literally,
  matchesPattern,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/text-patterns";

type Value = string | number;

/**
 * The condition may be written as a label or a key: "Less Than", "lessthan", "lt". Undefined if there is nothing to compare.
 */
export function compare(condition: string | undefined, column: Sql, value: Value): Sql | undefined {
  return COMPARISONS[nameOf(condition)]?.(column, value);
}

/** "<" and the like. Undefined for conditions that search within a text. */
export function signOf(condition: string | undefined): Sign | undefined {
  return SIGNS[nameOf(condition)];
}

type Sign = "=" | "!=" | "<" | "<=" | ">" | ">=";

function nameOf(condition = ""): string {
  const name = condition.toLowerCase().replaceAll(" ", "");
  return KEYS[name] ?? name;
}

const KEYS: Record<string, string> = {
  eq: "equals",
  ne: "notequal",
  sw: "startswith",
  starts: "startswith",
  ew: "endswith",
  notcontain: "doesnotcontain",
  in: "includes",
  notin: "excludes",
  lt: "lessthan",
  le: "lessorequalto",
  gt: "greaterthan",
  ge: "greaterorequalto",
};

const SIGNS: Record<string, Sign> = {
  equals: "=",
  notequal: "!=",
  lessthan: "<",
  lessorequalto: "<=",
  greaterthan: ">",
  greaterorequalto: ">=",
};

const COMPARISONS: Record<string, (column: Sql, value: Value) => Sql | undefined> = {
  equals: isOneOf,
  notequal: (column, value) => sql`NOT ${isOneOf(column, value)}`,
  lessthan: ordered(sql`<`),
  lessorequalto: ordered(sql`<=`),
  greaterthan: ordered(sql`>`),
  greaterorequalto: ordered(sql`>=`),
  startswith: (column, value) => matchesPattern(filled(column), `${literally(String(value))}%`),
  endswith: (column, value) => matchesPattern(filled(column), `%${literally(String(value))}`),
  contains,
  includes: contains,
  doesnotcontain: (column, value) => sql`NOT ${contains(column, value)}`,
  excludes: (column, value) => sql`NOT ${contains(column, value)}`,
  isnull: (column) => sql`${filled(column)} = ''`,
  isnotnull: (column) => sql`${filled(column)} <> ''`,
};

/** A field without a value is stored as null or as an empty text. */
function filled(column: Sql): Sql {
  return sql`COALESCE(${column}, '')`;
}

/** Numbers are stored as numbers or as texts, and a box that was never ticked may be empty. */
function isOneOf(column: Sql, value: Value): Sql {
  const stored = sql`${filled(column)} COLLATE NOCASE`;
  const forms: Value[] = isNumber(value) ? [Number(value)] : [];
  if (String(value).toLowerCase() === "false") forms.push("");
  const others = forms.map((form) => sql`${stored} = ${form}`);
  return sql`(${joined([isText(stored, String(value)), ...others], " OR ")})`;
}

function contains(column: Sql, value: Value): Sql {
  return matchesPattern(filled(column), `%${literally(String(value))}%`);
}

/** An empty value is neither less nor greater than anything. */
function ordered(sign: Sql): (column: Sql, value: Value) => Sql | undefined {
  return (column, value) => {
    if (value === "") return undefined;
    const stored = sql`NULLIF(${column}, '')`;
    return isNumber(value)
      ? sql`CAST(${stored} AS REAL) ${sign} ${Number(value)}`
      : sql`${stored} COLLATE NOCASE ${sign} ${String(value)}`;
  };
}

function isNumber(value: Value): boolean {
  return String(value).trim() !== "" && Number.isFinite(Number(value));
}
