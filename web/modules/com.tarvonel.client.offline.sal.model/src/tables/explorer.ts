import { customerObjects } from "./customer-objects.ts";
import { flag, key, oneOf, table, text } from "./table.ts";
import { technicianTables } from "./technician.ts";

const change = {
  Id: key,
  ObjectName: text,
  Operation: oneOf("insert", "update"),
  /** In ISO form. */
  LastModifiedDate: text,
  /** "true" keeps the record from being uploaded. */
  Pending: flag,
  /**
   * JSON with the names of the changed fields; for a new record, only those changed since it was made. Empty means all
   * fields.
   */
  Fields: text,
};

/**
 * The database that the explorer of machines has if it runs as a page of its own. Some of its tables share their name
 * with one of Ferrodesk's, but differ in their columns. Every table also has a column `RecordId` that numbers rows.
 */
export const explorerTables = {
  ObjectDescribe: table("config", { ObjectName: key, DescribeResult: text }),
  DescribeLayout: table("config", { ObjectName: text, DescribeLayoutResult: text }),
  FieldDescribe: table("config", { FieldName: text, DescribeResult: text }),
  Configuration: table("config", { Type: text, Key: text, Value: text }),
  Translations: table("config", { Key: text, Text: text }),
  RecordName: table("device", { Id: key, Name: text }),
  ClientCache: table("device", { Key: key, Value: text }),
  ClientSyncLog: table("device", change),
  ClientSyncLogTransient: table("device", change),
  ClientSyncConflict: table("device", {
    Id: key,
    ObjectName: text,
    Type: oneOf("error", "conflict"),
    Message: text,
    CreatedDate: text,
    Action: oneOf("", "CLIENT_OVERRIDE", "SERVER_OVERRIDE", "CLIENT_DELETE"),
  }),
  SyncDependentLog: technicianTables.SyncDependentLog,
  Account: customerObjects.Account,
  Product2: customerObjects.Product2,
  ZAVAZ__Installed_Product__c: customerObjects.ZAVAZ__Installed_Product__c,
  ZAVAZ__Site__c: customerObjects.ZAVAZ__Site__c,
  ZAVAZ__Sub_Location__c: customerObjects.ZAVAZ__Sub_Location__c,
};
