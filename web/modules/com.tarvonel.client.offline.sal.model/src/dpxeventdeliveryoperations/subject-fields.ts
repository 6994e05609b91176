import { packageName } from "#lib/utils";
import { packageEvent } from "../utils/data/fields/event-fields.ts";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import { logger } from "./logger.ts";

/** Most offices do without the package's own events. */
const PACKAGE_EVENT =
  "Tarvonel Event, this is standard behavior and can safely be ignored if you have the Global Setting for Tarvonel Events " +
  "to behave as Salesforce Events (GLB025) or do not have permission to Tarvonel Events.";

/** The types of the fields that a subject names, such as "{Subject}, {WhatId}"; nothing where the device has no such events. */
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
  // the package keeps the related record in a plain text
  const isRelated = (name: string) => objectName === packageEvent() && name === packageName("WhatId__c");
  return Object.fromEntries(known.map(({ name, type }) => [name, isRelated(name) ? "reference" : (type ?? "")]));
}
