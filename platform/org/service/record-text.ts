import type { Crm } from "#org/crm/crm";
import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { emptyValue } from "#org/crm/values";

/** The names of records that others refer to, as text. A changed record is a new object, so none of them gets old. */
const names = new WeakMap<CrmRecord, string>();

/**
 * A record as devices store it, with the names of the records that it refers to. Empty fields are left out. A first sync asks
 * for so many that the text is put together by hand, which takes half as long as making an object first.
 */
export function recordText(crm: Crm, record: CrmRecord): string {
  const { name, fields } = objectOf(record.Id)!;
  let text = `{"attributes":{"type":"${name}"}`;
  for (const field of fields) {
    const value = record[field.name] ?? emptyValue(field);
    if (value === null) continue;
    text += `,"${field.name}":${JSON.stringify(value)}`;
    const other = field.relationshipName && crm.find(value);
    if (other) text += `,"${field.relationshipName}":${nameOf(other)}`;
  }
  return `${text}}`;
}

/** The name comes last, where devices look for it. */
function nameOf(record: CrmRecord): string {
  const known = names.get(record);
  if (known) return known;
  const { name, nameField } = objectOf(record.Id)!;
  const text = JSON.stringify({ attributes: { type: name }, Id: record.Id, [nameField]: record[nameField] });
  names.set(record, text);
  return text;
}
