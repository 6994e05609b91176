/** The comparisons of the office's filters and searches, in SQL. */
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import {
  isText,
  literally,
  matchesPattern,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/text-patterns";

type Value = string | number;

/**
 * The condition may be written as a label or a key: "Less Than", "lessthan", "lt". Returns an empty text if there is nothing to
 * compare.
 */
export function compare(condition: string | undefined, column: string, value: Value): Sql {
  return COMPARISONS[nameOf(condition)]?.(column, value) ?? "";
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

const COMPARISONS: Record<string, (column: string, value: Value) => string> = {
  ...Object.fromEntries(Object.entries(SIGNS).map(([name, sign]) => [name, ordered(sign)])),
  equals: isOneOf,
  notequal: (column, value) => `NOT ${isOneOf(column, value)}`,
  startswith: (column, value) => matchesPattern(filled(column), `${literally(String(value))}%`),
  endswith: (column, value) => matchesPattern(filled(column), `%${literally(String(value))}`),
  contains,
  includes: contains,
  doesnotcontain: (column, value) => `NOT ${contains(column, value)}`,
  excludes: (column, value) => `NOT ${contains(column, value)}`,
  isnull: (column) => `${filled(column)} = ''`,
  isnotnull: (column) => `${filled(column)} <> ''`,
};

/** A field without a value is stored as null or as an empty text. */
function filled(column: string): string {
  return `COALESCE(${column}, '')`;
}

/** Numbers are stored as numbers or as texts, and a box that was never ticked may be empty. */
function isOneOf(column: string, value: Value): Sql {
  const stored = `${filled(column)} COLLATE NOCASE`;
  const forms: Value[] = isNumber(value) ? [Number(value)] : [];
  if (String(value).toLowerCase() === "false") forms.push("");
  const others = forms.map((form) => `${stored} = ${sqlLiteral(form)}`);
  return `(${[isText(stored, String(value)), ...others].join(" OR ")})`;
}

function contains(column: string, value: Value): string {
  return matchesPattern(filled(column), `%${literally(String(value))}%`);
}

/** An empty value is neither less nor greater than anything. */
function ordered(sign: Sign): (column: string, value: Value) => string {
  return (column, value) => {
    if (value === "") return "";
    const stored = `NULLIF(${column}, '')`;
    return isNumber(value)
      ? `CAST(${stored} AS REAL) ${sign} ${Number(value)}`
      : `${stored} COLLATE NOCASE ${sign} ${sqlLiteral(String(value))}`;
  };
}

function isNumber(value: Value): boolean {
  return String(value).trim() !== "" && Number.isFinite(Number(value));
}
