import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { isChosen } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/criteria/sql";
import {
  byNumber,
  joinByLogic,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/criteria";
import { shownAt } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/field-path";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SearchField } from "../configuration/explorer-configuration.ts";
import type { InstalledBaseQuestion } from "../requests.ts";
import { pathTo, referenceBehind, type SearchContext, typeOf } from "./machine-field.ts";
import { compareByType } from "./time-comparison.ts";

/**
 * The office's restriction on the machines that a search finds. Its criteria are combined by their numbers, as in "(1 OR 2) AND
 * 3"; without such an expression, all of them must hold. Numbers without a criterion are ignored.
 */
export function prefilter(question: InstalledBaseQuestion, context: SearchContext): Sql {
  const { referenceFilter, advancedExpression } = question;
  const conditions = byNumber(
    referenceFilter.map((criterion) => ({
      sequence: criterion.sequence,
      condition: conditionOf(criterion, context) || "1",
    })),
  );
  if (conditions.size === 0) return "";
  if (advancedExpression?.trim()) return joinByLogic(advancedExpression, (number) => conditions.get(number) ?? "1");
  return [...conditions.values()].join(" AND ");
}

function conditionOf(criterion: SearchField, context: SearchContext): Sql {
  const { operatorValue, operand = "" } = criterion;
  if (isOfUser(criterion)) return compareWithUser(criterion, context);
  const column = shownAt(pathTo(criterion, context));
  const type = typeOf(criterion);
  const compareChoices = type === "multipicklist" ? CHOICES[operatorValue?.toLowerCase() ?? ""] : undefined;
  return compareChoices?.(column, operand) ?? compareByType(type, operatorValue, column, operand);
}

export function isOfUser({ operand = "" }: SearchField): boolean {
  return operand.toUpperCase() === "KLOR.CURRENTUSER";
}

/** Compares the user with a person in one of the machine's own fields. */
function compareWithUser(criterion: SearchField, context: SearchContext): string {
  const { fieldName, lookupFieldAPIName, operatorValue } = criterion;
  const field = sqlName(lookupFieldAPIName ? referenceBehind(lookupFieldAPIName, context) : fieldName);
  const sign = { eq: "=", ne: "<>" }[operatorValue ?? ""];
  return sign ? `MAIN.${field} ${sign} ${sqlLiteral(context.userId)}` : "";
}

/** Conditions on a list of choices, separated by commas: all of them are selected, or none. */
const CHOICES: Record<string, (column: string, choices: string) => string> = {
  in: (column, choices) => among(column, choices).join(" AND "),
  notin: noneOf,
  excludes: noneOf,
};

function noneOf(column: string, choices: string): string {
  return among(column, choices)
    .map((isChosen) => `NOT ${isChosen}`)
    .join(" AND ");
}

function among(column: string, choices: string): string[] {
  return choices.split(",").map((choice) => isChosen(column, choice));
}
