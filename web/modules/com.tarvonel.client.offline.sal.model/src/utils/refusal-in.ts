import { KLOR } from "#lib/utils";

/** The codes with which the org refuses every request, until the next day or until the password is changed. */
export const ANSWERS_NOTHING = /REQUEST_LIMIT_EXCEEDED|EXPIRED_PASSWORD/;

/** What the technician reads if the org is overloaded or under maintenance. */
export const BUSY = "The server is busy or under maintenance. Nothing is lost. Please try again later.";

/** What the technician reads if something else answers in place of the org, such as a hotel's log-in page. */
export const FOREIGN_NETWORK = "The server could not be reached. This network may want you to log in first.";

/** The org's limit of requests at the same time. The limit for a whole day has the same code, but nobody can wait for its end. */
const OVERLOADED = /SERVER_UNAVAILABLE|Concurrent.*exceeded/;

/**
 * Whether the org can't answer anybody at the moment, given a failure as the device reports it. Under maintenance, a web page
 * or nothing at all takes the place of the org's own answer.
 */
export function isOverloaded(failure: unknown): boolean {
  const { StatusCode, ResponseBody = "" } = Object(KLOR.toObject(failure)) as Record<string, unknown>;
  const answer = String(ResponseBody);
  const isSilent = /^5/.test(String(StatusCode)) && !/"errorCode"|<faultstring/.test(answer);
  return isSilent || OVERLOADED.test(answer);
}

/**
 * Whether somebody else was just saving the record, or one that depends on it. The org waits for them for some seconds
 * and then gives up. The next attempt will succeed, so the technician doesn't have to decide anything.
 */
export function isInUse(reason: unknown): boolean {
  return String(reason).includes("UNABLE_TO_LOCK_ROW");
}

/** Whether the server has refused for good, rather than asked for a new sign-in or said that it is busy. */
export function isRefusal(answer: unknown): boolean {
  if (ANSWERS_NOTHING.test(String(answer)) || isInUse(answer)) return false;
  const status = Number(KLOR.toObject<{ StatusCode?: number } | undefined>(answer)?.StatusCode);
  return status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}

interface Answer {
  success?: boolean | null;
  message?: string | null;
  errors?: { errorMsg?: string }[] | null;
  /** The org's answers for single records. */
  recordsStatus?: object | null;
}

/** The org's reason, if an answer arrives as a success but refuses the whole request. */
export function refusalIn(answer: unknown): string | undefined {
  const { success, message, errors, recordsStatus } = (answer ?? {}) as Answer;
  if (success !== false || recordsStatus) return undefined;
  return errors?.[0]?.errorMsg || message || "The org gives no reason";
}
