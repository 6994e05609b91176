/*
 * Turns the disputed values of a conflict into sentences for the technician. The names of the
 * disputed fields pick the field describes, which supply the label and the type by which both
 * values are made readable.
 */
import { withFallback } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { SyncConflict } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { explorerSync } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { readableValues } from "#modules/com.tarvonel.client.asterwell.ui.components/src/found-records";
import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";

const BOTH_VALUES = '{{field}}: you typed "{{mine}}", the office has "{{theirs}}"';

/** Says for each field that others have changed, too, what the technician has typed there, and what the office has. */
export async function disputedFields({ ObjectName, disputed = {}, record }: SyncConflict): Promise<string[]> {
  const names = Object.keys(disputed);
  if (names.length === 0 || !record) return [];
  // Without a describe the result is an empty list, so the conflict can still be shown, just
  // without these sentences.
  const describe = await withFallback(explorerSync().getSObjectInfo(ObjectName), () => undefined);
  const fields = describe?.fields.filter(({ name }) => names.includes(name)) ?? [];
  return Promise.all(
    fields.map(async (field) => {
      // The order matters: record holds the technician's values and disputed the office's, and
      // Promise.all keeps that order for mine and theirs.
      const [mine, theirs] = await Promise.all([record, disputed].map((values) => shown(field, values[field.name])));
      return translateWords(BOTH_VALUES, { field: field.label ?? field.name, mine: mine!, theirs: theirs! });
    }),
  );
}

async function shown(field: FieldDescribe, value: unknown): Promise<string> {
  // An empty reference ends here too, so no record is asked for without an id. Null becomes an
  // empty text.
  if (field.type !== "reference" || !value) return String(readableValues(field)(value) ?? "");
  const name = { objectName: "SFRecordName", fields: ["Id", "Name"], id: String(value) };
  const [referred] = await ask("ASTERWELL.GET_RECORDS", name);
  return String(referred?.["Name"] ?? "");
}
