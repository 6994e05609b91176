/*
 * Puts together what a client learns about an object: labels in the person's language, what their
 * rights allow, the record types and the fields.
 */
import type { Crm } from "#org/crm/crm";
import type { Field } from "#org/crm/objects";
import { wordsFor } from "#org/crm/words";

/** Describes an object to clients: its fields, and what this person may do with it. */
export function describe(crm: Crm, name: string, { isNewer = false } = {}) {
  const { name: apiName, keyPrefix, label, labelPlural, fields, coming, recordTypes, standardType } = crm.object(name);
  const translate = wordsFor(crm);
  // Works on copies, so the shared definition keeps its own words for people with other languages.
  // The values of choices stay untranslated.
  const inTheirLanguage = (field: Field): Field => ({
    ...field,
    label: translate(field.label),
    picklistValues: field.picklistValues.map((choice) => ({ ...choice, label: translate(choice.label) })),
  });
  // The default record type is the object's standard type or, if it has none, the one named
  // "Master". Fields listed as coming appear only with the newer configuration.
  return {
    name: apiName,
    keyPrefix,
    label: translate(label),
    labelPlural: translate(labelPlural),
    custom: apiName.endsWith("__c"),
    queryable: true,
    createable: crm.rights.mayMake(apiName),
    updateable: crm.rights.mayChange(apiName),
    deletable: crm.rights.mayDelete(apiName),
    recordTypeInfos: recordTypes.map(({ id, label, name, isForOffice }) => ({
      recordTypeId: id,
      name: translate(label),
      available: !isForOffice,
      defaultRecordTypeMapping: standardType ? id === standardType : name === "Master",
    })),
    fields: fields.filter((field) => isNewer || !coming.includes(field.name)).map(inTheirLanguage),
  };
}
