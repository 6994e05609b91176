import type { Field } from "#org/crm/objects";

/** Patterns for the ways to search for a text, by the names that searches and lookups give them. */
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

/** The types whose values are written without quotes in a query, and the form that such a value must have. */
const PLAIN: Record<string, RegExp> = {
  boolean: /^(true|false)$/i,
  ...{ double: NUMBER, currency: NUMBER, percent: NUMBER, int: NUMBER },
  ...{ date: DAY, datetime: DAY },
};

/** A field, and the path to it from the records that are searched. */
export interface Place {
  path: string;
  field: Field;
}

/** Makes a condition that searches these fields for a text; undefined for an empty text. */
export function lookFor(text: string, operator: string, places: Place[]): string | undefined {
  if (!text || places.length === 0) return undefined;
  const pattern = (PATTERNS[operator.toLowerCase()] ?? PATTERNS["contains"]!)(text.replace(/[\\%_]/g, "\\$&"));
  // the backslashes before "%" and "_" are already as the query language wants them
  const literal = `'${pattern.replaceAll("'", "\\'")}'`;
  const conditions = places.flatMap(({ path, field }) => {
    const written = PLAIN[field.type];
    if (!written) return `${path} LIKE ${literal}`;
    return written.test(text) ? `${path} = ${text}` : []; // these types can't be searched by patterns
  });
  return any(conditions) || "Id = null";
}

/** Makes a condition of a configured criterion, such as "Order Status ne Canceled". */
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
    default: {
      const sign = { eq: "=", ne: "!=", gt: ">", ge: ">=", lt: "<", le: "<=" }[operator];
      return sign ? `${path} ${sign} ${value}` : "Id != null"; // devices also leave out what they can't compare
    }
  }
}

/** Joins numbered conditions by a text such as "(1 OR 2) AND 3". Without a text, all of them have to hold. */
export function joined(conditions: string[], logic = ""): string | undefined {
  if (conditions.length === 0) return undefined;
  return logic
    ? logic.replace(/\d+/g, (number) => `(${conditions[Number(number) - 1]})`)
    : Object.values(conditions) // skips numbers that are left out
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
