import { packageField } from "#lib/utils";
import type { SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { criterionFor } from "./criterion.ts";

/**
 * Joins the conditions of a configured search by their numbers, as "(1 OR 2) AND 3" says. Without such words all of them
 * have to hold.
 */
export function joinCriteria(
  rows: readonly SearchFieldRow[],
  logic: string,
  searched: Readonly<ObjectDescribe>,
): string | undefined {
  const conditions = new Map<number, string | undefined>();
  rows.forEach((row, at) => {
    const number = Math.trunc(Number(packageField(row, "Sequence__c"))) || at + 1;
    conditions.set(number, criterionFor(row, searched));
  });
  if (rows.length === 0) return undefined;
  if (logic.trim()) {
    return joinByLogic(logic, (number) => {
      const condition = conditions.get(number);
      if (!condition) throw new Error(`"${logic}" names a criterion ${number} that does not exist`);
      return condition;
    });
  }
  const inOrder = [...conditions].sort(([a], [b]) => a - b).flatMap(([, condition]) => condition ?? []);
  return inOrder.map((condition) => `(${condition})`).join(" AND ") || undefined;
}

/** Puts each condition in the place of its number. What can't be decided, as of an empty field, is false, and "NOT" of it true. */
export function joinByLogic(logic: string, conditionOf: (number: number) => string): string {
  if (!/^(?:\d|AND|OR|NOT|[()\s])+$/i.test(logic)) throw new Error(`"${logic}" does not say how criteria are joined`);
  const joined = logic.replace(/\d+/g, (number) => `IFNULL((${conditionOf(Number(number))}), 0)`);
  return `CASE WHEN ${joined} THEN 1 END`; // where a parenthesis too many can't reach beyond the criteria
}
