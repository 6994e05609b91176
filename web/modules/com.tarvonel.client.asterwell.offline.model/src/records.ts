/** The records that the explorer shows, and their node types. */

import { packageName } from "#lib/utils";
import { type Sql, sqlName } from "#lib/utils/sql";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** A row of an object's table, with every column. */
export interface StoredRecord extends SqlRow {
  Id: string;
}

/** A customer, a location, a sub-location, or a machine. */
export type NodeType = "ACCOUNT" | "LOCATION" | "SUBLOCATION" | "IB";

const OBJECTS: Record<NodeType, string> = {
  ACCOUNT: "Account",
  LOCATION: "Site__c",
  SUBLOCATION: "Sub_Location__c",
  IB: "Installed_Product__c",
};

export function isNodeType(text: string): text is NodeType {
  return Object.hasOwn(OBJECTS, text);
}

/** The object whose records are nodes of this type. */
export function objectOf(nodeType: NodeType): string {
  return nodeType === "ACCOUNT" ? OBJECTS.ACCOUNT : packageName(OBJECTS[nodeType]);
}

/** The table of these records, as SQL names it. */
export function tableOf(nodeType: NodeType): Sql {
  return sqlName(objectOf(nodeType));
}

/** One of the package's fields, as SQL names it. */
export function columnOf(field: string): Sql {
  return sqlName(packageName(field));
}

/** Replaces short names by the full names of fields: "Top_Level" becomes "ZAVAZ__Top_Level__c". */
export function references<Value>(values: Record<string, Value>): Record<string, Value> {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [packageName(`${name}__c`), value]));
}

/** A record's values by field name. Other modules may pass the record of a page, which holds its values in `__r`. */
export function valuesIn<Row extends object>(record: Row): Row {
  return (record as { __r?: Row }).__r ?? record;
}

/** The objects for a machine's technical attributes: the current ones, and their history. */
export const ATTRIBUTE_OBJECTS = ["SM_IB_Attributes_Template_Instance__c", "SM_IB_Attributes_History__c"] as const;

/** Fields that the org maintains itself: no page shows them, and no changes to them are sent. */
export const ORGS_OWN_FIELDS = [
  "SystemModstamp",
  "LastReferencedDate",
  "LastViewedDate",
  "LastActivityDate",
  "CreatedDate",
  "CreatedById",
  "LastModifiedById",
  "LastModifiedDate",
  "OwnerId",
];
