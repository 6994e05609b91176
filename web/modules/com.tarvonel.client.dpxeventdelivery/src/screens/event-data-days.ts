import { DatetimeUtil } from "#lib/datetimeutils";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";

type Timed = CalendarEvent & { start: string; end: string };

/** The parts of an event, one for each day on which it takes place. Its times are texts, and so compare like the times. */
export function splitIntoDays(event: Timed): CalendarEvent[] {
  const { id, start, end } = event;
  if (dayOf(start) === dayOf(end)) return [{ ...event, multiDayEvent: false, multiDayEventIndex: 0 }];

  const parts: Timed[] = [];
  for (let from = start; from < end; from = startOfNextDay(from)) {
    const midnight = startOfNextDay(from);
    parts.push({ ...event, id: `${id}${parts.length}`, start: from, end: end < midnight ? end : lastMinuteOf(from) });
  }
  const multiDayEvent = parts.length > 1;
  return parts.map((part, index) => ({ ...part, multiDayEvent, multiDayEventIndex: multiDayEvent ? index + 1 : 0 }));
}

function dayOf(time: string): string {
  return time.slice(0, "YYYY-MM-DD".length);
}

function startOfNextDay(time: string): string {
  return DatetimeUtil.manipulateDatetime(dayOf(time), "days", 1);
}

function lastMinuteOf(time: string): string {
  return `${dayOf(time)} 23:59:00`;
}
