import { conditionsFor } from "./query-literal.ts";

/** Two weeks, in milliseconds: orgs forget sooner or later what was deleted before that. */
const TOLD_FOR = 14 * 86_400_000;

/** Whether an org no longer tells of everything that was deleted since the last sync. */
export function isLongAgo(lastSync: string, now: string): boolean {
  return Date.parse(now) - Date.parse(lastSync) > TOLD_FOR;
}

/**
 * Which of these records the org shows the technician no more. Where it doesn't answer, `ask` answers nothing, and none counts as
 * gone. It is asked for the ids only, since nearly all are still there.
 */
export async function goneAmong(
  objectName: string,
  ids: readonly string[],
  ask: (question: string) => PromiseLike<{ Id: string }[] | undefined>,
): Promise<string[]> {
  const there = new Set<string>();
  for (const condition of conditionsFor("Id", ids)) {
    const found = await ask(`SELECT Id FROM ${objectName} WHERE ${condition}`);
    if (!found) return [];
    for (const { Id } of found) there.add(Id);
  }
  return ids.filter((id) => !there.has(id));
}
