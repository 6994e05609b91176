/*
 * Writes records as the JSON that clients get, either with the selected fields or with all of
 * them. Selected fields follow their references from record to record, and each step becomes a
 * nested object.
 */
import type { Crm } from "#org/crm/crm";
import { type Field, objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { emptyValue } from "#org/crm/values";
import type { Path } from "#org/query/path";

type Json = { [name: string]: unknown };

/** The selected fields of a record. Fields of a record that it refers to are below the name of the relationship. */
export function chosenFields(crm: Crm, record: CrmRecord, fields: Path[], version: string): Json {
  // Takes one reference off the path per call. Site, account and Name thus become an object in an
  // object with the name inside.
  const write = (json: Json, owner: CrmRecord, [reference, ...further]: Field[], field: Field): void => {
    if (!reference) {
      json[field.name] = owner[field.name] ?? emptyValue(field);
      return;
    }
    const next = crm.find(owner[reference.name]);
    const relationship = reference.relationshipName!;
    // A second field over the same relationship adds to the object that the first one made.
    json[relationship] ??= next ? { attributes: attributesOf(next, version) } : null;
    // Where no record is found, the path ends and its relationship stays null.
    if (next) write(json[relationship] as Json, next, further, field);
  };
  const json: Json = { attributes: attributesOf(record, version) };
  for (const { references, field } of fields) write(json, record, references, field);
  return json;
}

/** Every field of a record. */
export function allFields(record: CrmRecord, version: string): Json {
  // The record's Id alone tells which object it belongs to.
  const { fields } = objectOf(record.Id)!;
  return {
    attributes: attributesOf(record, version),
    ...Object.fromEntries(fields.map((field) => [field.name, record[field.name] ?? emptyValue(field)])),
  };
}

function attributesOf({ Id }: CrmRecord, version: string) {
  const type = objectOf(Id)!.name;
  return { type, url: `/services/data/${version}/sobjects/${type}/${Id}` };
}
