import type { Crm } from "#org/crm/crm";

/** An object as clients learn it: its fields, and what this person may do with it. */
export function describe(crm: Crm, name: string, { isNewer = false } = {}) {
  const { name: apiName, keyPrefix, label, labelPlural, fields, coming, recordTypes } = crm.object(name);
  const mayChange = crm.rights.mayChange(apiName);
  return {
    name: apiName,
    keyPrefix,
    label,
    labelPlural,
    custom: apiName.endsWith("__c"),
    queryable: true,
    createable: mayChange,
    updateable: mayChange,
    deletable: crm.rights.mayDelete(apiName),
    recordTypeInfos: recordTypes.map(({ id, label, name }) => ({
      recordTypeId: id,
      name: label,
      available: true,
      defaultRecordTypeMapping: name === "Master",
    })),
    fields: isNewer ? fields : fields.filter((field) => !coming.includes(field.name)),
  };
}
