import { DatetimeUtil } from "#lib/datetimeutils";
import { packageName } from "#lib/utils";
import { fieldOf, fieldsOf } from "../utils/data/fields/event-fields.ts";
import { shareFields } from "../utils/meta-data/describes.ts";
import { mayChange, mayMake } from "../utils/meta-data/rights.ts";
import type { StoredEvent } from "./event-rows.ts";

type Times = Record<"StartDateTime" | "EndDateTime", string> & Partial<Record<"ServerStart" | "ServerEnd", string>>;

const DAY = 24 * 60;

const TIMES = ["ActivityDateTime", "StartDateTime", "EndDateTime", "CreatedDate", "LastModifiedDate", "SystemModstamp"];

/**
 * The event with its times on the user's clock, and those in `otherFields`, too. Whole days are the same everywhere.
 */
export function withUserTimes<Row extends StoredEvent>(event: Row, otherFields: readonly string[] = []): Row & Times {
  const others = otherFields.filter((field) => !ownFields().includes(field));
  const own = event.IsAllDayEvent === "true" ? wholeDays(event) : userTimes(event);
  return { ...event, ...onUserClock(event, others), ...own };
}

function ownFields(): string[] {
  return TIMES.flatMap((field) => [field, packageName(`${field}__c`)]); // the office's subjects use both
}

function userTimes(event: StoredEvent): Times {
  return {
    ...(onUserClock(event, ownFields()) as Times),
    ServerStart: String(event["StartDateTime"]),
    ServerEnd: String(event["EndDateTime"]),
  };
}

function onUserClock(event: StoredEvent, fields: readonly string[]): Record<string, string> {
  const stored = fields.filter((field) => field in event);
  return Object.fromEntries(stored.map((field) => [field, DatetimeUtil.convertToTimezone(String(event[field] ?? ""))]));
}

/**
 * Whole days of a CRM event go from the midnight of the first to that of the last day. The package's own event has a
 * length.
 */
function wholeDays(event: StoredEvent): Times {
  const { EventType, ActivityDate, StartDateTime, EndDateTime, DurationInMinutes } = event;
  if (EventType === "Event") {
    return {
      StartDateTime: String(StartDateTime ?? ""),
      EndDateTime: DatetimeUtil.manipulateDatetime(String(EndDateTime ?? ""), "days", 1),
    };
  }
  // the office may hide the event's day and length, which only repeat what its beginning and end tell
  const [from, until] = [StartDateTime, EndDateTime].map((time) => String(time ?? "")) as [string, string];
  const day = ActivityDate || from.split(" ")[0];
  const minutes = Number(DurationInMinutes) || DatetimeUtil.getDurationBetween(from, until).asMinutes() || DAY;
  const start = day ? `${day} 00:00:00` : "";
  return { StartDateTime: start, EndDateTime: DatetimeUtil.manipulateDatetime(start, "minutes", minutes) };
}

/**
 * Whether the office alone plans events. No sync would tell it of new ones that the technician makes, or not of their
 * times.
 */
export async function isPlanningClosed(objectName: string): Promise<boolean> {
  return !(await mayMake(objectName)) || areTimesClosed(objectName, "createable");
}

/** Whether the office alone may move the event. */
export async function isMovingClosed(objectName: string, Id: string): Promise<boolean> {
  return !(await mayChange(Id)) || areTimesClosed(objectName, "updateable");
}

async function areTimesClosed(objectName: string, right: "createable" | "updateable"): Promise<boolean> {
  const times = [fieldOf(objectName, "StartDateTime"), fieldOf(objectName, "EndDateTime")];
  return (await shareFields(objectName)).some((field) => times.includes(field.name) && field[right] === false);
}

/**
 * All fields that tell when an event takes place, for one that has times and not whole days. `start` and `end` are in
 * server time.
 */
export function timesOf(objectName: string, start: string, end: string): Record<string, unknown> {
  return fieldsOf(objectName, {
    IsAllDayEvent: "false",
    StartDateTime: start,
    EndDateTime: end,
    ActivityDateTime: start,
    ActivityDate: start.split(" ")[0],
    DurationInMinutes: DatetimeUtil.getDurationBetween(start, end).asMinutes(),
  });
}

/** The same for an event that takes the whole of each day from `start` to `end`, by the user's clock. */
export function wholeDaysOf(objectName: string, start: string, end: string): Record<string, unknown> {
  const lastMinute = DatetimeUtil.manipulateDatetime(end, "minutes", -1); // who is done at midnight needs no other day
  const moments = [start, lastMinute > start ? lastMinute : start];
  const days = moments.map((time) => DatetimeUtil.convertToTimezone(time).split(" ")[0]);
  const [first, last] = days.map((day) => `${day} 00:00:00`) as [string, string];
  const minutes = DatetimeUtil.getDurationBetween(first, last).asMinutes() + DAY;
  return fieldsOf(objectName, {
    IsAllDayEvent: "true",
    StartDateTime: first,
    EndDateTime: objectName === "Event" ? last : DatetimeUtil.manipulateDatetime(first, "minutes", minutes),
    ActivityDateTime: first,
    ActivityDate: days[0],
    DurationInMinutes: minutes,
  });
}
