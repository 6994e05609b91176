/** Two weeks, in milliseconds. Orgs forget sooner or later which records were deleted before that. */
const TOLD_FOR = 14 * 86_400_000;

/** Whether an org no longer tells of everything that was deleted since the last sync. */
export function isLongAgo(lastSync: string, now: string): boolean {
  return Date.parse(now) - Date.parse(lastSync) > TOLD_FOR;
}
