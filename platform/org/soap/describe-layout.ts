import type { Crm } from "#org/crm/crm";
import type { Field, RecordType } from "#org/crm/objects";
import { wordsFor } from "#org/crm/words";
import { textsOf } from "#org/soap/xml";

/** What can be chosen in the record types of an object: in those that the call names, else in all. */
export function describeLayout(call: string, crm: Crm): object {
  const object = crm.object(textsOf(call, "sObjectType")[0] ?? "");
  const ids = textsOf(call, "recordTypeIds").filter(Boolean);
  const recordTypes = object.recordTypes.filter(({ id }) => ids.length === 0 || ids.includes(id));
  const translate = wordsFor(crm);
  const lists = object.fields.filter(({ type }) => type === "picklist" || type === "multipicklist");
  return {
    recordTypeMappings: recordTypes.map((recordType) => ({
      name: recordType.label,
      recordTypeId: recordType.id,
      picklistsForRecordType: lists.map((field) => ({
        picklistName: field.name,
        picklistValues: choicesIn(recordType, field).map(({ label, value }) => ({ label: translate(label), value })),
      })),
    })),
  };
}

/** In the order in which the record type names them, which needn't be the field's. */
function choicesIn({ choices }: RecordType, { name, picklistValues }: Field) {
  return choices[name]?.flatMap((named) => picklistValues.filter(({ value }) => value === named)) ?? picklistValues;
}
