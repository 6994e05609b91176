/** The fields of events. The package's own event has the same ones as the CRM's, under names of its own. */
import { packageName } from "#lib/utils";

export const SHARED_FIELDS = [
  "Description",
  "Location",
  "StartDateTime",
  "EndDateTime",
  "ActivityDateTime",
  "ActivityDate",
  "DurationInMinutes",
  "IsAllDayEvent",
  "WhatId",
] as const;

export type SharedField = (typeof SHARED_FIELDS)[number];

export function packageEvent(): string {
  return packageName("KLOR_Event__c");
}

export function isEvent(objectName: string): boolean {
  return ["Event", packageEvent()].includes(objectName);
}

/** The name that a field of the CRM's event has in the given object. */
export function fieldOf(objectName: string, field: SharedField): string {
  return objectName === "Event" ? field : packageName(`${field}__c`);
}

/** The same for several fields with their values. */
export function fieldsOf(objectName: string, values: Partial<Record<SharedField, unknown>>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(values).map(([field, value]) => [fieldOf(objectName, field as SharedField), value]),
  );
}

/**
 * Whether a field only follows from an event's beginning and end, so that nobody types it. The day of a task, in
 * contrast, is typed.
 */
export function isFollowingTime(objectName: string, field: string): boolean {
  const following = ["ActivityDateTime", "ActivityDate", "DurationInMinutes"] as const;
  return isEvent(objectName) && following.some((name) => field === fieldOf(objectName, name));
}
