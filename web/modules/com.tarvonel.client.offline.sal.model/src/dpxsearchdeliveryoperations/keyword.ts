import type { Sql } from "#lib/utils/sql-literal";
import { numberFormat } from "#toolkit/fields/number-format";
import { labelIn } from "../dpxsearchutils/choices.ts";
import { isText, literally, matchesTyped, numberAsText } from "../utils/text-patterns.ts";
import { type FieldPath, whereField } from "./field-path.ts";
import type { MatchOperator } from "./requests.ts";

const MATCHES: Record<MatchOperator, (column: string, keyword: string) => string> = {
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
  if (keyword === "" && operator === "Contains") return "1";
  const matches = MATCHES[operator] ?? MATCHES["Ends With"];
  const number = keyword.replace(numberFormat.decimal, ".");
  const holds = ({ fldDescribe, isNumber }: FieldPath) => {
    const wanted = isNumber ? number : keyword;
    const written = (column: string) => (isNumber && operator !== "Exact Match" ? numberAsText(column) : column);
    return (column: string) =>
      [written(column), ...(fldDescribe ? labelIn(column, fldDescribe) : [])]
        .map((text) => matches(text, wanted))
        .join(" OR ");
  };
  return fields.map((field) => whereField(field, holds(field))).join(" OR ") || "1";
}
