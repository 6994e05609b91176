/** By these codes the org refuses whatever it is asked for, until the next day or another password. */
export const ANSWERS_NOTHING = /REQUEST_LIMIT_EXCEEDED|EXPIRED_PASSWORD/;

/**
 * Somebody else was just saving the record, or one that hangs on it. The org waits for them for some seconds and then gives up:
 * the next attempt gets through, and nobody has anything to decide.
 */
export function isInUse(reason: unknown): boolean {
  return String(reason).includes("UNABLE_TO_LOCK_ROW");
}

interface Answer {
  success?: boolean | null;
  message?: string | null;
  errors?: { errorMsg?: string }[] | null;
  /** What the org says of single records. */
  recordsStatus?: object | null;
}

/** The org's reason where it refuses a whole request in an answer that counts as a success. */
export function refusalIn(answer: unknown): string | undefined {
  const { success, message, errors, recordsStatus } = (answer ?? {}) as Answer;
  if (success !== false || recordsStatus) return undefined;
  return errors?.[0]?.errorMsg || message || "The org gives no reason";
}
