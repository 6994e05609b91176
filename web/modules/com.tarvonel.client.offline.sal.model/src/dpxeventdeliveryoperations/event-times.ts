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
 * Returns the event with its times, including those in `otherFields`, on the user's clock. All-day events have the same
 * dates everywhere.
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
 * An all-day event of the CRM ends at the midnight with which its last day starts. For the package's own event, the
 * length counts.
 */
function wholeDays(event: StoredEvent): Times {
  const { EventType, ActivityDate, StartDateTime, EndDateTime, DurationInMinutes } = event;
  if (EventType === "Event") {
    return {
      StartDateTime: String(StartDateTime ?? ""),
      EndDateTime: DatetimeUtil.manipulateDatetime(String(EndDateTime ?? ""), "days", 1),
    };
  }
  // the office may hide the event's day and length, which also follow from its start and end
  const [from, until] = [StartDateTime, EndDateTime].map((time) => String(time ?? "")) as [string, string];
  const day = ActivityDate || from.split(" ")[0];
  const minutes = Number(DurationInMinutes) || DatetimeUtil.getDurationBetween(from, until).asMinutes() || DAY;
  const start = day ? `${day} 00:00:00` : "";
  return { StartDateTime: start, EndDateTime: DatetimeUtil.manipulateDatetime(start, "minutes", minutes) };
}

/**
 * Whether only the office may plan events. A sync couldn't upload the events that a technician creates, or would upload
 * them without their times.
 */
export async function isPlanningClosed(objectName: string): Promise<boolean> {
  return !(await mayMake(objectName)) || areTimesClosed(objectName, "createable");
}

/** Whether only the office may move the event. */
export async function isMovingClosed(objectName: string, Id: string): Promise<boolean> {
  return !(await mayChange(Id)) || areTimesClosed(objectName, "updateable");
}

async function areTimesClosed(objectName: string, right: "createable" | "updateable"): Promise<boolean> {
  const times = [fieldOf(objectName, "StartDateTime"), fieldOf(objectName, "EndDateTime")];
  return (await shareFields(objectName)).some((field) => times.includes(field.name) && field[right] === false);
}

/**
 * Returns all fields that say when an event takes place, for an event that doesn't last all day. `start` and `end` are
 * in server time.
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

/** The same for an all-day event from the day of `start` to that of `end`, by the user's clock. */
export function wholeDaysOf(objectName: string, start: string, end: string): Record<string, unknown> {
  const lastMinute = DatetimeUtil.manipulateDatetime(end, "minutes", -1); // an end at midnight doesn't add a day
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
