import type { Model } from "#toolkit/toolkit";

const RANKS: Record<string, number> = { High: 1, Normal: 2, Low: 3 };
/** The rank of priorities that only this org has. */
const OTHER = 4;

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

function rankOf(priority: unknown): number {
  return RANKS[textOf(priority) || "Normal"] ?? OTHER;
}

function textOf(value: unknown): string {
  return String(value ?? "");
}
