import { groupsOf } from "../groups.ts";

/**
 * Groups conditions by the numbers that the office's logic joins, as in "1 AND (2 OR 3)". A condition without a number has that
 * of its position. If several have the same number, all of them must be met.
 */
export function byNumber<Condition extends { sequence: unknown }>(
  conditions: readonly Condition[],
): Map<number, Condition[]> {
  return groupsOf(conditions, (condition) => {
    return Math.trunc(Number(condition.sequence)) || conditions.indexOf(condition) + 1;
  });
}
