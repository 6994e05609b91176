import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { isChosen } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/criteria/sql";
import {
  joinByLogic,
  numberedSql,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/criteria";
import { shownAt } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/field-path";
import type { SearchField } from "../configuration/explorer-configuration.ts";
import type { InstalledBaseQuestion } from "../requests.ts";
import { pathTo, referenceBehind, type SearchContext, typeOf } from "./machine-field.ts";
import { compareByType } from "./time-comparison.ts";

/**
 * The office's restriction on the machines that a search finds. Its criteria are combined by their numbers, as in "(1 OR 2) AND
 * 3"; without such an expression, all of them must hold. Numbers without a criterion are ignored.
 */
export function prefilter(question: InstalledBaseQuestion, context: SearchContext): Sql | undefined {
  const { referenceFilter, advancedExpression } = question;
  const conditions = numberedSql(
    (referenceFilter ?? []).map((criterion) => ({
      sequence: criterion.sequence,
      condition: conditionOf(criterion, context) ?? sql`1`,
    })),
  );
  if (conditions.size === 0) return undefined;
  if (advancedExpression?.trim()) return joinByLogic(advancedExpression, (number) => conditions.get(number) ?? sql`1`);
  return joined([...conditions.values()], " AND ");
}

function conditionOf(criterion: SearchField, context: SearchContext): Sql | undefined {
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
function compareWithUser(criterion: SearchField, context: SearchContext): Sql | undefined {
  const { fieldName, lookupFieldAPIName, operatorValue } = criterion;
  const field = sqlName(lookupFieldAPIName ? referenceBehind(lookupFieldAPIName, context) : fieldName);
  const sign = { eq: sql`=`, ne: sql`<>` }[operatorValue ?? ""];
  return sign && sql`MAIN.${field} ${sign} ${context.userId}`;
}

/** Conditions on a list of choices, separated by commas: all of them are selected, or none. */
const CHOICES: Record<string, (column: Sql, choices: string) => Sql> = {
  in: (column, choices) => joined(among(column, choices), " AND "),
  notin: noneOf,
  excludes: noneOf,
};

function noneOf(column: Sql, choices: string): Sql {
  const conditions = among(column, choices).map((isChosen) => sql`NOT ${isChosen}`);
  return joined(conditions, " AND ");
}

function among(column: Sql, choices: string): Sql[] {
  return choices.split(",").map((choice) => isChosen(column, choice));
}
