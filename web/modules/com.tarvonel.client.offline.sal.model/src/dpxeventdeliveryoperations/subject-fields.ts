import { packageName } from "#lib/utils";
import { packageEvent } from "../utils/data/fields/event-fields.ts";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import { logger } from "./logger.ts";

/** Most offices don't use the package's own events. */
const PACKAGE_EVENT =
  "Tarvonel Event, this is standard behavior and can safely be ignored if you have the Global Setting for Tarvonel Events " +
  "to behave as Salesforce Events (GLB025) or do not have permission to Tarvonel Events.";

/** Returns the types of the fields in a subject such as "{Subject}, {WhatId}", or nothing if the device has no such events. */
export async function readFieldTypes(
  objectName: string,
  subject: string | null,
): Promise<Record<string, string> | undefined> {
  if (!getIdForTable(objectName)) {
    logger().warning(`Unable to get ObjectDescribe of ${objectName === "Event" ? objectName : PACKAGE_EVENT}`);
    return undefined;
  }
  const { fields } = await shareDescribe(objectName);
  const named = [...(subject ?? "").matchAll(/\{(\w+)\}/g)].map(([, name]) => name);
  const known = fields.filter(({ name }) => named.includes(name));
  // the package stores the related record's id in a plain text field
  const isRelated = (name: string) => objectName === packageEvent() && name === packageName("WhatId__c");
  return Object.fromEntries(known.map(({ name, type }) => [name, isRelated(name) ? "reference" : (type ?? "")]));
}
