import type { Crm } from "#org/crm/crm";
import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { emptyValue } from "#org/crm/values";

/** A record as devices store it, with the names of the records that it refers to. Empty fields are left out. */
export function recordText(crm: Crm, record: CrmRecord): string {
  const { name, fields } = objectOf(record.Id)!;
  const json: Record<string, unknown> = { attributes: { type: name } };
  for (const field of fields) {
    json[field.name] = record[field.name] ?? emptyValue(field) ?? undefined;
    const other = field.relationshipName && crm.find(record[field.name]);
    if (other) json[field.relationshipName!] = nameOf(other);
  }
  return JSON.stringify(json);
}

/** The name comes last, where devices look for it. */
function nameOf(record: CrmRecord) {
  const { name, nameField } = objectOf(record.Id)!;
  return { attributes: { type: name }, Id: record.Id, [nameField]: record[nameField] };
}
