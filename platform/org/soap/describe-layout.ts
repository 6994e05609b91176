import type { Crm } from "#org/crm/crm";
import type { Field, RecordType } from "#org/crm/objects";
import { wordsFor } from "#org/crm/words";
import { textsOf } from "#org/soap/xml";

/** The choices of an object's record types: of those that the call names, otherwise of all. */
export function describeLayout(call: string, crm: Crm): object {
  const object = crm.object(textsOf(call, "sObjectType")[0] ?? "");
  const ids = textsOf(call, "recordTypeIds").filter(Boolean);
  const recordTypes = object.recordTypes.filter(({ id }) => ids.length === 0 || ids.includes(id));
  const translate = wordsFor(crm);
  const lists = object.fields.filter(({ type }) => type === "picklist" || type === "multipicklist");
  return {
    recordTypeMappings: recordTypes.map((recordType) => ({
      name: translate(recordType.label),
      recordTypeId: recordType.id,
      picklistsForRecordType: lists.map((field) => ({
        picklistName: field.name,
        picklistValues: choicesIn(recordType, field).map(({ label, value }) => ({ label: translate(label), value })),
      })),
    })),
  };
}

/** The choices in the order of the record type, which may differ from the field's. */
function choicesIn({ choices }: RecordType, { name, picklistValues }: Field) {
  return choices[name]?.flatMap((named) => picklistValues.filter(({ value }) => value === named)) ?? picklistValues;
}
