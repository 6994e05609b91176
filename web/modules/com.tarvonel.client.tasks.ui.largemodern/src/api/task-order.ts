import type { Model } from "#toolkit/toolkit";
import { PRIORITIES } from "./priorities.ts";

const RANKS = Object.keys(PRIORITIES);

/**
 * Sorts tasks by priority. Within a priority the latest due date comes first, and tasks without one come last; then they are
 * sorted by subject. A task without a priority counts as normal.
 */
export function compareTasks(first: Model, second: Model): number {
  const [{ data: a }, { data: b }] = [first, second];
  return (
    rankOf(a["Priority"]) - rankOf(b["Priority"]) ||
    textOf(b["ActivityDate"]).localeCompare(textOf(a["ActivityDate"])) ||
    textOf(a["Subject"]).localeCompare(textOf(b["Subject"]))
  );
}

/** Priorities that only this org has come last. */
function rankOf(priority: unknown): number {
  const rank = RANKS.indexOf(textOf(priority) || "Normal");
  return rank < 0 ? RANKS.length : rank;
}

function textOf(value: unknown): string {
  return String(value ?? "");
}
