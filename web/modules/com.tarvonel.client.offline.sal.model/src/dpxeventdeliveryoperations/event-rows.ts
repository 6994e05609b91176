import { packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { fieldOf, packageEvent, SHARED_FIELDS } from "../utils/data/fields/event-fields.ts";
import { shareFields } from "../utils/meta-data/describes.ts";
import { isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf, withoutTwins } from "../utils/sync-data/open-records.ts";
import type { EventRow } from "./requests.ts";

/** An event as the device stores it, but with the field names of the CRM's own events. */
export type StoredEvent = Pick<
  EventRow,
  | "Id"
  | "EventType"
  | "Subject"
  | "Description"
  | "Location"
  | "IsAllDayEvent"
  | "OwnerId"
  | "WhatId"
  | "DrivingTime"
  | "stored"
> & { [column: string]: unknown };

/**
 * Reads the events of both objects, or only those for one record. The head of a series is left out, since the events of
 * the series are stored one by one.
 */
export async function readEvents(relatedId?: string): Promise<StoredEvent[]> {
  const read = (objectName: string) => readFrom(objectName, relatedId);
  const [events, packageEvents] = await Promise.all([read("Event"), read(packageEvent())]);
  return [...events, ...packageEvents.map(withSharedNames)].filter(({ IsRecurrence }) => IsRecurrence !== "true");
}

async function readFrom(objectName: string, relatedId?: string): Promise<StoredEvent[]> {
  if (!isTableInDatabase(objectName)) return []; // the technician may not have the right to see such events
  const field = fieldOf(objectName, "WhatId");
  // nor to see the field with the related record
  if (relatedId !== undefined && !(await shareFields(objectName)).some(({ name }) => name === field)) return [];
  const query =
    relatedId === undefined
      ? sql`SELECT * FROM ${sqlName(objectName)}`
      : selectFrom(objectName, { [field]: allIdsOf(relatedId) });
  const rows = await execQuery<StoredEvent>({ query });
  const events = rows.map((row) => {
    const DrivingTime = (row[packageName("Driving_Time__c")] ?? "") as string;
    return { ...row, EventType: objectName, DrivingTime, stored: row };
  });
  return withoutTwins(events);
}

export function withSharedNames(event: StoredEvent): StoredEvent {
  const shared = SHARED_FIELDS.map((field) => [field, event[fieldOf(event.EventType, field)] ?? ""]);
  return { ...event, Subject: event["Name"] as string, ...Object.fromEntries(shared) };
}
