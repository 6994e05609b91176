import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

/** By field name. A record's page may ask for more than the org. */
export type RequiredFields = Readonly<Record<string, boolean>>;

/** Whether a new record with these values would be taken. A value that is null was never on this device: it isn't missing. */
export function isComplete(record: SqlRow, fields: readonly DescribedField[], required: RequiredFields = {}): boolean {
  const isMissing = (name: string) => record[name] === "";
  return !(
    fields.some((field) => isRequired(field) && isMissing(field.name)) ||
    Object.entries(required).some(([name, isNeeded]) => isNeeded && isMissing(name))
  );
}

/** An unticked box counts as a value. */
function isRequired({ type, createable, nillable, defaultedOnCreate }: DescribedField): boolean {
  return Boolean(createable) && !nillable && !defaultedOnCreate && type !== "boolean";
}
