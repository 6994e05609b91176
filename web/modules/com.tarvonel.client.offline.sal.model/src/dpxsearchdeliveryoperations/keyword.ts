import { isText, literally, matchesPattern } from "../utils/text-patterns.ts";
import { type FieldPath, whereField } from "./field-path.ts";
import type { MatchOperator } from "./requests.ts";

const MATCHES: Record<MatchOperator, (column: string, keyword: string) => string> = {
  Contains: (column, keyword) => matchesPattern(column, `%${literally(keyword)}%`),
  "Starts With": (column, keyword) => matchesPattern(column, `${literally(keyword)}%`),
  "Ends With": (column, keyword) => matchesPattern(column, `%${literally(keyword)}`),
  "Exact Match": isText,
};

/** Finds the keyword in any of the fields. Without a keyword, and without fields, everything is found. */
export function holdsKeyword(fields: readonly FieldPath[], keyword: string, operator: MatchOperator): string {
  if (keyword === "" && operator === "Contains") return "1";
  const matches = MATCHES[operator] ?? MATCHES["Ends With"];
  return fields.map((field) => whereField(field, (column) => matches(column, keyword))).join(" OR ") || "1";
}
