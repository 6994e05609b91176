import { groupsOf } from "../groups.ts";

/**
 * Groups an office's conditions by their numbers: if several have the same one, all of them must be met. A condition without a
 * number stands alone.
 */
export function byNumber<Condition extends { sequence: unknown }>(conditions: readonly Condition[]): Condition[][] {
  return [...groupsOf(conditions, (condition) => Number(condition.sequence) || condition).values()];
}
