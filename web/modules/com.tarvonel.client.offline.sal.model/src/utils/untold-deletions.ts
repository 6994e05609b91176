/** Two weeks, in milliseconds. Orgs may have forgotten which records were deleted before that. */
const TOLD_FOR = 14 * 86_400_000;

/** Whether the last sync was too long ago for the org to list everything that was deleted since. */
export function isLongAgo(lastSync: string, now: string): boolean {
  return Date.parse(now) - Date.parse(lastSync) > TOLD_FOR;
}
