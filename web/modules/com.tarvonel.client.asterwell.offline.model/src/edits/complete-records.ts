import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

/** The fields that a record's page requires, beyond those that the org requires. */
export type RequiredFields = Readonly<Record<string, boolean>>;

/**
 * Whether the org would accept a new record with these values. Null means that the device never got the value, not that it is
 * missing.
 */
export function isComplete(record: SqlRow, fields: readonly DescribedField[], required: RequiredFields = {}): boolean {
  return !fields.some((field) => record[field.name] === "" && isRequired(field, required));
}

/** An unticked box counts as a value, and nobody has to fill a field that they may only read. */
function isRequired(field: DescribedField, required: RequiredFields): boolean {
  const { name, type, createable, updateable, nillable, defaultedOnCreate } = field;
  if (!createable || type === "boolean") return false;
  return (!nillable && !defaultedOnCreate) || Boolean(updateable && required[name]);
}
