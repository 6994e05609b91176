import type { Field } from "#org/crm/objects";

/** How a text may stand in a field, in the words of both searches and lookups. */
const PATTERNS: Record<string, (text: string) => string> = {
  contains: (text) => `%${text}%`,
  "starts with": (text) => `${text}%`,
  starts: (text) => `${text}%`,
  sw: (text) => `${text}%`,
  "ends with": (text) => `%${text}`,
  ew: (text) => `%${text}`,
  "exact match": (text) => text,
  eq: (text) => text,
};

const [NUMBER, DAY] = [/^-?\d+(\.\d+)?$/, /^\d{4}-\d\d-\d\d$/];

/** The types whose values stand in a query without quotes, and how these are written. */
const PLAIN: Record<string, RegExp> = {
  boolean: /^(true|false)$/i,
  ...{ double: NUMBER, currency: NUMBER, percent: NUMBER, int: NUMBER },
  ...{ date: DAY, datetime: DAY },
};

/** A field, and the way to it from the records that are searched. */
export interface Place {
  path: string;
  field: Field;
}

/** A condition of the query language that looks for a text in these places; undefined for an empty text. */
export function lookFor(text: string, operator: string, places: Place[]): string | undefined {
  if (!text || places.length === 0) return undefined;
  const pattern = (PATTERNS[operator.toLowerCase()] ?? PATTERNS["contains"]!)(text.replace(/[\\%_]/g, "\\$&"));
  // the backslashes that protect a joker are part of the language already
  const literal = `'${pattern.replaceAll("'", "\\'")}'`;
  const conditions = places.flatMap(({ path, field }) => {
    const written = PLAIN[field.type];
    if (!written) return `${path} LIKE ${literal}`;
    return written.test(text) ? `${path} = ${text}` : []; // the language has no patterns for these
  });
  return any(conditions) || "Id = null";
}

/** A configured criterion, such as "Order Status ne Canceled". */
export function criterion(path: string, field: Field, operator: string, operand: string): string {
  const value = literalOf(field, operand);
  switch (operator) {
    case "isnull":
      return `${path} = null`;
    case "isnotnull":
      return `${path} != null`;
    case "starts":
    case "contains":
      return lookFor(operand, operator, [{ path, field }]) ?? `${path} = null`;
    case "notcontain":
      return `NOT (${lookFor(operand, "contains", [{ path, field }]) ?? `${path} = null`})`;
    case "in":
    case "notin": {
      const values = operand.split(/[,;]/).map((each) => literalOf(field, each.trim()));
      const [among, notAmong] = field.type === "multipicklist" ? ["INCLUDES", "EXCLUDES"] : ["IN", "NOT IN"];
      return `${path} ${operator === "in" ? among : notAmong} (${values.join(", ")})`;
    }
    default:
      return `${path} ${{ eq: "=", ne: "!=", gt: ">", ge: ">=", lt: "<", le: "<=" }[operator] ?? "="} ${value}`;
  }
}

/** Joins numbered conditions as "(1 OR 2) AND 3" says; without such words all of them have to hold. */
export function joined(conditions: string[], logic = ""): string | undefined {
  if (conditions.length === 0) return undefined;
  return logic
    ? logic.replace(/\d+/g, (number) => `(${conditions[Number(number) - 1]})`)
    : Object.values(conditions) // numbers may be left out
        .map((condition) => `(${condition})`)
        .join(" AND ");
}

export function any(conditions: string[]): string {
  return conditions.map((condition) => `(${condition})`).join(" OR ");
}

function literalOf({ type }: Field, text: string): string {
  if (text === "") return "null";
  return type in PLAIN ? text : `'${text.replace(/[\\']/g, "\\$&")}'`;
}
