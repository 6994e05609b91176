import { withoutSecrets } from "#modules/com.tarvonel.client.sync/src/sync-step/secrets";

/**
 * Where log lines carry what technicians and customers have written: in values of JSON and of SQL, in the names of files
 * and in what an address asks for. A line may end in the middle of it. The names of JSON members tell nothing.
 */
const CONTENTS =
  /([{,]\s*"\w+"\s*:)|(\{\w+\}[\\/]|\battachment: |\?\w+=).*|"(?:[^"\\]|\\.)*(?:"|\\?$)|(?<!\w)'(?:[^']|'')*(?:'|$)/g;

/** What a line says about the application, and nothing about those who use it. */
export function discreet(text: string): string {
  return withoutSecrets(text).replace(CONTENTS, (found, member?: string, place?: string) => {
    if (member) return member;
    return place ? `${place}***` : `${found[0]}***${found[0]}`;
  });
}

/** Goes through every text of a JSON value, however deep it lies. */
export function mapTexts<Value>(value: Value, change: (text: string) => string): Value {
  return JSON.parse(JSON.stringify(value), (_, part) => (typeof part === "string" ? change(part) : part));
}
