/**
 * Somebody else was just saving the record, or one that hangs on it. The org waits for them for some seconds and then gives up:
 * the next sync gets through, and nobody has anything to decide.
 */
export function isInUse(reason: unknown): boolean {
  return String(reason).includes("UNABLE_TO_LOCK_ROW");
}
