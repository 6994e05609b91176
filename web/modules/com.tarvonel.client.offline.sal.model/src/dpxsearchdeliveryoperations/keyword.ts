/*
 * Builds the SQL condition for the typed keyword. For each field, whereField gets a function that
 * turns a column into a comparison, which covers the stored value and, where labels differ from
 * it, the label. The conditions are then joined with OR.
 */
import { joined, type Sql, sql } from "#lib/utils/sql";
import { numberFormat } from "#toolkit/fields/number-format";
import { labelIn } from "../dpxsearchutils/choices.ts";
import { isText, literally, matchesTyped, numberAsText } from "../utils/text-patterns.ts";
import { type FieldPath, whereField } from "./field-path.ts";
import type { MatchOperator } from "./requests.ts";

const MATCHES: Record<MatchOperator, (column: Sql, keyword: string) => Sql> = {
  Contains: (column, keyword) => matchesTyped(column, `%${literally(keyword)}%`),
  "Starts With": (column, keyword) => matchesTyped(column, `${literally(keyword)}%`),
  "Ends With": (column, keyword) => matchesTyped(column, `%${literally(keyword)}`),
  "Exact Match": isText,
};

/**
 * Returns the condition that one of the fields contains the keyword. Choices also match by their labels. Without a
 * keyword or without fields, everything is found.
 */
export function holdsKeyword(fields: readonly FieldPath[], keyword: string, operator: MatchOperator): Sql {
  if (fields.length === 0 || (keyword === "" && operator === "Contains")) return sql`1`;
  // An operator that the table doesn't know is treated as "Ends With".
  const matches = MATCHES[operator] ?? MATCHES["Ends With"];
  // With a decimal comma, "12,5" is compared as "12.5" in number fields; other fields get the
  // keyword as typed.
  const number = keyword.replace(numberFormat.decimal, ".");
  const holds = ({ fldDescribe, isNumber }: FieldPath) => {
    const wanted = isNumber ? number : keyword;
    const written = (column: Sql) => (isNumber && operator !== "Exact Match" ? numberAsText(column) : column);
    return (column: Sql) => {
      const texts = [written(column), ...(fldDescribe ? labelIn(column, fldDescribe) : [])];
      const found = texts.map((text) => matches(text, wanted));
      return joined(found, " OR ");
    };
  };
  const conditions = fields.map((field) => whereField(field, holds(field)));
  // The caller must put this in parentheses, as searchStatement does, because AND binds more
  // tightly than OR.
  return joined(conditions, " OR ");
}
