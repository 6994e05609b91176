import { packageField } from "#lib/utils";
import { joined, Sql, sql } from "#lib/utils/sql";
import { combine } from "#modules/com.tarvonel.client.runtime/src/jsee/advanced-expression";
import type { SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import { byNumber } from "../utils/expressions/numbered-conditions.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { criterionFor } from "./criterion.ts";

/**
 * Joins the conditions of a configured search as in "(1 OR 2) AND 3", where they are named by their numbers. Without
 * such a text, all of them must be met.
 */
export function joinCriteria(rows: readonly SearchFieldRow[], logic: string, searched: Readonly<ObjectDescribe>): Sql {
  const conditions = numberedSql(
    rows.map((row) => ({ sequence: packageField(row, "Sequence__c"), condition: criterionFor(row, searched) })),
  );
  if (rows.length > 0 && logic.trim()) {
    return joinByLogic(logic, (number) => {
      const condition = conditions.get(number);
      if (!condition) throw new Error(`"${logic}" names a criterion ${number} that does not exist`);
      return condition;
    });
  }
  return joined([...conditions.values()], " AND ");
}

/**
 * Returns the SQL of the conditions by number, or by position if they have no number. Those without any SQL, whose operator is
 * unknown, are left out.
 */
export function numberedSql(criteria: readonly { sequence: unknown; condition?: Sql }[]): ReadonlyMap<number, Sql> {
  const numbered = criteria.map(({ sequence, condition }, at) => {
    return { sequence: Math.trunc(Number(sequence)) || at + 1, condition };
  });
  const groups = byNumber(numbered).flatMap((group): [number, Sql][] => {
    const known = group.flatMap(({ condition }) => (condition ? sql`(${condition})` : []));
    return known.length > 0 ? [[group[0]!.sequence, joined(known, " AND ")]] : [];
  });
  return new Map(groups);
}

/**
 * Replaces each number with its condition. If a condition can't be decided, as with an empty field, it counts as false,
 * and "NOT" of it as true.
 */
export function joinByLogic(logic: string, conditionOf: (number: number) => Sql): Sql {
  combine(logic, []); // throws unless it is made of numbers, AND, OR, NOT and parentheses in a sensible order
  const parts = logic.split(/(\d+)/).map((part) => {
    return /\d/.test(part) ? sql`IFNULL((${conditionOf(Number(part))}), 0)` : new Sql(part);
  });
  return sql`CASE WHEN ${joined(parts, " ")} THEN 1 END`;
}
