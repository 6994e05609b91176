import { DatetimeUtil } from "#lib/datetimeutils";
import { readStatedTime } from "#lib/datetimeutils/formats";
import { KLORModel } from "#toolkit/shared/data";
import type { ModelField } from "#toolkit/toolkit";

/** An appointment, as screens pass it to a calendar. Its times are in the user's time zone. */
export interface CalendarEvent {
  id?: string;
  event_id?: string;
  event?: string;
  title?: string;
  location?: string;
  /** The location in the event itself. */
  place?: string;
  /** Best as text, such as "2016-01-10 09:30:00": a date can't hold a time that the device's own clock skips. */
  start: string | Date;
  end: string | Date;
  css?: string;
  priority?: string;
  address?: EventAddress;
  /** Empty if the event has no work order. */
  woName?: string;
  account?: string;
  subject?: string;
  /** The subject, composed of the fields that the office has configured. */
  techSubject?: string;
  /** Minutes. */
  duration?: number;
  /** Whether this is one day of a longer event, and which day, from 1. */
  multiDayEvent?: boolean;
  multiDayEventIndex?: number;
  /** The org's object name of the record. */
  eventObject?: string;
  /** In server time. */
  orignalStartDate?: string;
  orignalEndDate?: string;
  /** The number of events that a day's cell in a month has no room for. */
  moreCount?: number;
  what_id?: string;
  who_id?: string;
  details?: string;
  isRecordInConflict?: boolean;
  hasSLA?: boolean;
  woDrivingTime?: unknown;
  woLeaveAt?: unknown;
}

export interface EventAddress {
  street?: string;
  city?: string;
  state?: string;
  zipcode?: string;
  country?: string;
}

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

export class CalendarEventRecord extends KLORModel {
  /**
   * Returns the id that an event had when the page first loaded it. Set by modules whose events get new ids from the server.
   */
  static firstIdOf = (eventId: string): string => eventId;

  static override readonly fields: readonly ModelField[] = [
    ...["event", "title", "location"].map((name) => ({ name, type: "string" })),
    ...["start", "end"].map((name) => ({ name, convert: readTime })),
    ...["css", "priority"].map((name) => ({ name, type: "string" })),
  ];

  /** Identifies an event, or one day of a longer event, even after a sync has reloaded it or given it another id. */
  get lastingKey(): string {
    const { event_id, multiDayEventIndex = 0 } = this.raw as unknown as CalendarEvent;
    return event_id ? `${CalendarEventRecord.firstIdOf(event_id)} ${multiDayEventIndex}` : this.internalId;
  }

  /**
   * The start or end by the user's clock, in minutes since midnight. As long as the event hasn't been moved, the text that it came
   * with says more than its date.
   */
  minutesOf(field: string): number {
    const [given, time] = [this.raw[field], this.get(field)];
    const value = Number(readTime(given)) === Number(time) ? given : time;
    const text =
      typeof value === "string" ? value : DatetimeUtil.getFormattedDatetime(value as Date, "YYYY-MM-DD HH:mm:ss");
    return ((readStatedTime(onUsersClock(text))?.clock ?? 0) % DAY) / MINUTE;
  }
}

function readTime(value: unknown): Date | null {
  if (value instanceof Date) return value;
  return value ? DatetimeUtil.parseDate(onUsersClock(value as string)) : null;
}

/** A text that names its zone, as the org's data interface writes times, means a moment wherever the user is. */
function onUsersClock(text: string): string {
  return readStatedTime(text)?.offset === undefined ? text : DatetimeUtil.convertToTimezone(text);
}
