import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

/** By field name. A record's page may ask for more than the org. */
export type RequiredFields = Readonly<Record<string, boolean>>;

/** Whether a new record with these values would be taken. A value that is null was never on this device: it isn't missing. */
export function isComplete(record: SqlRow, fields: readonly DescribedField[], required: RequiredFields = {}): boolean {
  return !fields.some((field) => record[field.name] === "" && isRequired(field, required));
}

/** An unticked box counts as a value, and nobody has to fill what he may only read. */
function isRequired(field: DescribedField, required: RequiredFields): boolean {
  const { name, type, createable, updateable, nillable, defaultedOnCreate } = field;
  if (!createable || type === "boolean") return false;
  return (!nillable && !defaultedOnCreate) || Boolean(updateable && required[name]);
}
