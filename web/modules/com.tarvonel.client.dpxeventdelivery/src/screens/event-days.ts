import { DatetimeUtil } from "#lib/datetimeutils";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";

type Timed = CalendarEvent & { start: string; end: string };

/** Longer events are shown only for this many days before and after today. Usually their year is a typing mistake. */
const REACH = 400;

/** The parts of an event, one for each day on which it takes place. Its times are texts, which sort like the times. */
export function splitIntoDays(event: Timed): CalendarEvent[] {
  const single = { multiDayEvent: false, multiDayEventIndex: 0 };
  if (dayOf(event.start) === dayOf(event.end)) return [{ ...event, ...single }];
  // an end before the start is a typing mistake; the visit still takes place
  if (event.end < event.start) return [{ ...event, end: event.start, ...single }];

  const { id } = event;
  const [start, end] = shownTimes(event);
  const parts: Timed[] = [];
  for (let from = start; from < end; from = startOfNextDay(from)) {
    const midnight = startOfNextDay(from);
    parts.push({ ...event, id: `${id}${parts.length}`, start: from, end: end < midnight ? end : lastMinuteOf(from) });
  }
  const multiDayEvent = parts.length > 1;
  return parts.map((part, index) => ({ ...part, multiDayEvent, multiDayEventIndex: multiDayEvent ? index + 1 : 0 }));
}

function shownTimes({ start, end }: Timed): [start: string, end: string] {
  if (DatetimeUtil.getDurationBetween(start, end).asDays() <= REACH) return [start, end];
  const today = DatetimeUtil.getCurrentDatetime("YYYY-MM-DD");
  const [first, last] = [-REACH, REACH].map((days) => DatetimeUtil.manipulateDatetime(today, "days", days));
  return [start > first! ? start : first!, end < last! ? end : last!];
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
