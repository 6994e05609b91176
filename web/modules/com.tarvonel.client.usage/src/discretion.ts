import { withoutSecrets } from "#modules/com.tarvonel.client.sync/src/sync-step/secrets";

/**
 * The places in log lines that may contain texts of technicians and customers: values in JSON and SQL, file names, and the
 * parameters of addresses. A line may end in the middle of one. The names of JSON members are harmless.
 */
const CONTENTS =
  /([{,]\s*"\w+"\s*:)|(\{\w+\}[\\/]|\battachment: |\?\w+=).*|"(?:[^"\\]|\\.)*(?:"|\\?$)|(?<!\w)'(?:[^']|'')*(?:'|$)/g;

/** Removes everything about the application's users from a line. */
export function discreet(text: string): string {
  return withoutSecrets(text).replace(CONTENTS, (found, member?: string, place?: string) => {
    if (member) return member;
    return place ? `${place}***` : `${found[0]}***${found[0]}`;
  });
}

/** Changes every text in a JSON value, at any depth. */
export function mapTexts<Value>(value: Value, change: (text: string) => string): Value {
  return JSON.parse(JSON.stringify(value), (_, part) => (typeof part === "string" ? change(part) : part));
}
