/** The records that the explorer shows, and where each stands in the tree. */
import { packageName } from "#lib/utils";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** A row of an object's table, with every column. */
export interface StoredRecord extends SqlRow {
  Id: string;
}

/** A customer, a place, a place within one, or a machine. */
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

/** The object whose records are nodes of a kind. */
export function objectOf(nodeType: NodeType): string {
  return nodeType === "ACCOUNT" ? OBJECTS.ACCOUNT : packageName(OBJECTS[nodeType]);
}

/** References by the full names of their fields: "Top_Level" becomes "ZAVAZ__Top_Level__c". */
export function references<Value>(values: Record<string, Value>): Record<string, Value> {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [packageName(`${name}__c`), value]));
}

/** Where a machine's technical attributes stand: as they are, and as they were on earlier days. */
export const ATTRIBUTE_OBJECTS = ["SM_IB_Attributes_Template_Instance__c", "SM_IB_Attributes_History__c"] as const;

/** Fields that the org keeps by itself: no page shows them, and no change of them is sent. */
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
