/** What a screen reader says of appointments: eyes see their times by the place on the calendar, and signs for the rest. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { priorityIn } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/priorities";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import { translate, translateWords } from "#toolkit/core/texts";
import { shortDay } from "./titles.ts";

interface Spoken {
  day: string;
  rest: string;
}

/** Each event is put into words once, although calendars draw it again with every swipe. */
const spoken = new WeakMap<CalendarEvent, Spoken>();

/** "Fri Jan 1, 8:00 to 9:30 AM, WO-00001, Northfield Dairy, priority high", for events of the same day. */
export function spokenEvents(events: CalendarEvent[]): string {
  const texts = events.map((event) => spoken.get(event) ?? speak(event));
  return `${texts[0]!.day}, ${texts.map(({ rest }) => rest).join("; ")}`;
}

function speak(event: CalendarEvent): Spoken {
  const day = shortDay(DatetimeUtil.parseDate(event.start));
  const text = { day, rest: [...timesOf(event), ...wordsOf(event), ...signsOf(event)].join(", ") };
  spoken.set(event, text);
  return text;
}

function timesOf({ start, end, multiDayEvent, multiDayEventIndex }: CalendarEvent): string[] {
  const day = multiDayEvent ? [`${translate("IPAD006_TAG232", "Day")} ${multiDayEventIndex}`] : [];
  const [from, until] = [start, end].map((time) => DatetimeUtil.getFormattedDatetime(time, "HH:mm"));
  const isWhole = from === "00:00" && until === "23:59";
  return [isWhole ? translateWords("all day") : translateWords("{{start}} to {{end}}", shownTimes(start, end)), ...day];
}

/** Says only once that both times are in the morning, or in the afternoon. */
function shownTimes(start: string | Date, end: string | Date): { start: string; end: string } {
  const format = DatetimeUtil.getDefaultTimeFormat();
  const [half, other] = [start, end].map((time) => DatetimeUtil.getFormattedDatetime(time, "A"));
  return {
    start: DatetimeUtil.getFormattedDatetime(start, half === other ? format.replace(/\s*a$/i, "") : format),
    end: DatetimeUtil.getFormattedDatetime(end, format),
  };
}

function wordsOf({ techSubject, woName, account, subject, place, location }: CalendarEvent): string[] {
  const task = woName && account && location ? "" : subject;
  // a month shows the customer even where the office has chosen other words for the day
  const words = techSubject ? [...techSubject.split("\n"), account] : [woName, account, task, place || location];
  const said = new Set(words.flatMap((word) => word || []));
  return said.size > 0 ? [...said] : [translateWords("No Subject")];
}

function signsOf(event: CalendarEvent): string[] {
  const { hasSLA, isRecordInConflict } = event;
  const signs = [priorityIn(event).spoken, hasSLA && "Deadline", isRecordInConflict && "Sync Conflict"];
  return signs.flatMap((sign) => (sign ? [translateWords(sign)] : []));
}
