/*
 * Answers a lookup with one query, built from the parts that the request brings and run through
 * the caller's crm. Display and search fields both go through placeOf, which turns a reference
 * into the path to the other record's name, so people search by the same text that they are shown.
 * All conditions have to hold together. Values are read back by position, so the SELECT list and
 * the result keys must keep the same order.
 */
import { fieldOf } from "#org/crm/crm";
import { findObject } from "#org/crm/objects";
import { runQuery } from "#org/query/query";
import type { Method } from "#org/service/method";
import { joined, lookFor, type Place } from "#org/service/query-text";

interface LookupRequest {
  KeyWord?: string;
  Operator?: string;
  ContextValue?: string;
  ContextMatchField?: string;
  LookupDef: {
    objectName: string;
    advFilters?: { filterObject: string; lookupField: string; filterCriteria?: string }[];
    lookupDefDetail: {
      numberOfRecs?: string;
      queryColumns?: string;
      preFilterCriteria?: string;
      displayFields?: LookupField[];
      searchFields?: LookupField[];
    };
  };
}
interface LookupField {
  apiName: string;
  dataType: string;
  /** The field that holds the name of the record to which this field refers. */
  refObjectNameField?: string;
}

/** Finds records that a field can refer to, beyond those on the device. */
export const getLookupData: Method<{ lookupRequest: LookupRequest }> = ({ crm, body: { lookupRequest } }) => {
  const { KeyWord = "", Operator = "", ContextValue, ContextMatchField, LookupDef } = lookupRequest;
  const {
    numberOfRecs,
    queryColumns = "Id",
    preFilterCriteria,
    displayFields = [],
    searchFields = [],
  } = LookupDef.lookupDefDetail;
  const object = crm.object(LookupDef.objectName);
  const placeOf = ({ apiName, dataType, refObjectNameField }: LookupField): Place => {
    const field = fieldOf(object, apiName);
    // Where a field can refer to several objects, the last one decides which name is used. Without
    // a known object, the field is treated as a plain one.
    const other = dataType.toUpperCase() === "REFERENCE" && findObject(field.referenceTo.at(-1) ?? "");
    if (!other) return { path: apiName, field };
    const name = fieldOf(other, refObjectNameField ?? other.nameField);
    // For AccountId on a contact, this gives "Account.Name".
    return { path: `${field.relationshipName}.${name.name}`, field: name };
  };
  const pathOf = (field: LookupField) => placeOf(field).path;
  // the client sends parts of a query, which run with this person's rights like any other query
  const where = joined(
    [
      ContextMatchField && typeof ContextValue === "string" // an empty one finds records without a value
        ? `${ContextMatchField} = '${ContextValue.replace(/[\\']/g, "\\$&")}'`
        : "",
      preFilterCriteria ?? "",
      ...(LookupDef.advFilters ?? []).map(({ filterObject, lookupField, filterCriteria }) => {
        return `Id IN (SELECT ${lookupField} FROM ${filterObject}${filterCriteria ? ` WHERE ${filterCriteria}` : ""})`;
      }),
      lookFor(KeyWord, Operator, searchFields.map(placeOf)) ?? "",
    ].filter(Boolean),
  );
  // A set, since a field may be both a query column and a display field, and must be selected
  // once.
  const names = new Set([
    ...queryColumns.split(", "),
    object.nameField,
    ...displayFields.map(({ apiName }) => apiName),
  ]);
  const references = displayFields.filter((field) => pathOf(field) !== field.apiName);
  // A limit that is absent, "0" or not a number becomes 10.
  const { fields, records } = runQuery(
    crm,
    `SELECT ${[...names, ...references.map(pathOf)].join(", ")} FROM ${object.name} ${where ? `WHERE ${where}` : ""}
    ORDER BY ${object.nameField} LIMIT ${Number(numberOfRecs) || 10}`,
  );
  // In the order of the SELECT list: "ZAVAZ__Company__c" adds "ZAVAZ__Company__r", and "AccountId"
  // adds "AccountId__r".
  const keys = [...names, ...references.map(({ apiName }) => `${apiName.replace(/__c$/, "")}__r`)];
  return {
    records: records.map((record) => ({
      Name: record[object.nameField],
      ...Object.fromEntries(keys.map((key, at) => [key, fields[at]!.read(record)])),
    })),
  };
};
