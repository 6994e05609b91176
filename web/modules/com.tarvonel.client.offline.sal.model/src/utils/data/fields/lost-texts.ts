import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";

/** Members of records that aren't fields. */
const NO_FIELDS = ["Id", "attributes", "sourceRecordId", "sourceRecordID", "__new"];

/** The texts of fields that the office has hidden or renamed, so that they can't be stored any more. */
export function lostTexts(
  values: Readonly<Record<string, unknown>>,
  names: readonly string[],
  hasField: (name: string) => boolean,
): string[] {
  const lost = names.filter((name) => !NO_FIELDS.includes(name) && !hasField(name));
  const typed = lost.map((name) => unwrap(values[name])).filter((value) => ["string", "number"].includes(typeof value));
  return typed.map(String).filter((text) => text.trim());
}
