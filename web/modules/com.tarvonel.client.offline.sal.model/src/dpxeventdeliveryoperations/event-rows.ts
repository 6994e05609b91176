import { packageName } from "#lib/utils";
import { isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { sqlName } from "../utils/statements.ts";
import { withoutTwins } from "../utils/sync-data/open-records.ts";
import { fieldOf, packageEvent, SHARED_FIELDS } from "./event-fields.ts";
import type { EventRow } from "./requests.ts";

/** An event as the device stores it, with the names of the CRM's own fields. */
export type StoredEvent = Pick<
  EventRow,
  "Id" | "EventType" | "Subject" | "Description" | "Location" | "IsAllDayEvent" | "OwnerId" | "WhatId" | "DrivingTime"
> & { [column: string]: unknown };

/** All events of both objects. The head of a series is none: its events are there besides. */
export async function readEvents(): Promise<StoredEvent[]> {
  const [events, packageEvents] = await Promise.all([readAll("Event"), readAll(packageEvent())]);
  return [...events, ...packageEvents.map(withSharedNames)].filter(({ IsRecurrence }) => IsRecurrence !== "true");
}

async function readAll(objectName: string): Promise<StoredEvent[]> {
  if (!isTableInDatabase(objectName)) return []; // the technician may not have the right to see such events
  const rows = await execQuery<StoredEvent>({ query: `SELECT * FROM ${sqlName(objectName)}` });
  const events = rows.map((row) => {
    const DrivingTime = row[packageName("Driving_Time__c")] ?? "";
    return { ...row, EventType: objectName, DrivingTime } as StoredEvent;
  });
  return withoutTwins(events);
}

function withSharedNames(event: StoredEvent): StoredEvent {
  const shared = SHARED_FIELDS.map((field) => [field, event[fieldOf(event.EventType, field)] ?? ""]);
  return { ...event, Subject: event["Name"] as string, ...Object.fromEntries(shared) };
}
