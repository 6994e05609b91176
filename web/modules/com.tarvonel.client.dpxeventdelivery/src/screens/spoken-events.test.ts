/*
 * Checks the sentence that spokenEvents makes of a day's appointments: the day once, then times,
 * words and signs of each event. Language and time format are global settings, so they are put
 * back after each test; the German one expects 08:00 without choosing a format itself.
 */
import { afterEach, expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import { spokenEvents } from "./spoken-events.ts";

afterEach(() => {
  DatetimeUtil.setLocale("en");
  DatetimeUtil.setTimeFormat("HH:mm");
});

const on = (day: string, from: string, until: string, event: Partial<CalendarEvent> = {}): CalendarEvent => ({
  start: `${day} ${from}:00`,
  end: `${day} ${until}:00`,
  ...event,
});
const visit = { woName: "WO-1", account: "Dairy", location: "Kiel", subject: "Pump" };

// In the second row the times lie in different halves of the day, so both keep AM or PM, and the
// empty location lets the subject Pump be said. In the last row WO-1 is the second line of
// techSubject.
it.each<[string, CalendarEvent[]]>([
  [
    "Fri Jan 1, 8:00 to 9:30 AM, WO-1, Dairy, Kiel, priority high",
    [on("2027-01-01", "08:00", "09:30", { ...visit, priority: "High" })],
  ],
  [
    "Fri Jan 1, 11:00 AM to 12:30 PM, WO-1, Dairy, Pump, Deadline, Sync Conflict",
    [on("2027-01-01", "11:00", "12:30", { ...visit, location: "", hasSLA: true, isRecordInConflict: true })],
  ],
  [
    "Sat Jan 2, all day, Day 2, Training",
    [on("2027-01-02", "00:00", "23:59", { subject: "Training", multiDayEvent: true, multiDayEventIndex: 2 })],
  ],
  [
    "Fri Jan 1, 8:00 to 9:00 AM, No Subject; 1:00 to 2:00 PM, Seal, WO-1, Dairy",
    [on("2027-01-01", "08:00", "09:00"), on("2027-01-01", "13:00", "14:00", { ...visit, techSubject: "Seal\nWO-1" })],
  ],
])("says %s", (expected, events) => {
  DatetimeUtil.setTimeFormat("h:mm A");
  expect(spokenEvents(events)).toBe(expected);
});

it("says days and times as the technician writes them", () => {
  DatetimeUtil.setLocale("de");
  expect(spokenEvents([on("2027-01-01", "08:00", "09:30", visit)])).toMatch(/^Fr., 1. Jan., 08:00 .* 09:30, WO-1,/);
});
