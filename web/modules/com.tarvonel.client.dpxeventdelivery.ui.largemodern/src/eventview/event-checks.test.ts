// Checks which times findErrors refuses and which findWarnings asks about, with the date stopped
// on the morning of 16 June 2026. Both tables run against the real date helpers, and the second
// also against a real calendar model and the real register of record ids. The device, the user and
// the server are on three different clocks here, so that a mix-up between them can show in the
// results.
process.env["TZ"] = "America/New_York"; // the technician's own clock shows Berlin's time

import { afterAll, beforeAll, expect, it, vi } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxeventdelivery/src/engine";
import type { EventData } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { findErrors, findWarnings } from "./event-checks.ts";

beforeAll(() => {
  KLOR.OrgNamespace = "ZAVAZ";
  DatetimeUtil.setTimezone("Europe/Berlin");
  // It is 07:45 in server time and 09:45 in Berlin. Only Date is faked, so real timers go on
  // running.
  vi.useFakeTimers({ now: new Date("2026-06-16T07:45:30Z"), toFake: ["Date"] });
});
afterAll(() => void vi.useRealTimers());

// The limits themselves are allowed: exactly 14 days pass, and one minute more is refused.
it.each([
  ["Event", "2026-06-16 08:00:00", "2026-06-30 08:00:00", []],
  ["Event", "2026-06-16 08:00:00", "2026-06-30 08:01:00", ["Event cannot be longer than 14 days."]],
  ["ZAVAZ__KLOR_Event__c", "2026-06-16 08:00:00", "2026-07-06 08:00:00", []],
  [
    "ZAVAZ__KLOR_Event__c",
    "2026-01-01 08:00:00",
    DatetimeUtil.manipulateDatetime("2026-01-01 08:01:00", "days", 69_000),
    ["Tarvonel Event cannot be longer than 69,000 days."],
  ],
  ["Event", "2026-06-16 08:00:00", "2026-06-16 08:00:00", ["End time cannot be before start time."]],
  ["Event", "", "", ["Start datetime is required field.", "End datetime is required field."]],
])("refuses times that an %s can't have: %s to %s", (objectName, start, end, errors) => {
  expect(findErrors({ start, end }, objectName)).toEqual(errors);
});

it.each([
  ["touches the visit", "09:00", "10:00", ["overlap"]],
  ["ends before the visit", "08:00", "09:59", []],
  ["is long after the visit, by whatever clock", "14:00", "15:00", []],
  ["began a minute ago, on the holiday", "07:44", "07:50", ["past", "overlap"]],
  ["begins in this minute", "07:45", "07:50", ["overlap"]],
  ["was to begin when the typing did", "07:40", "07:50", ["overlap"]],
  ["has ended while it was typed", "07:40", "07:44", ["past", "overlap"]],
])("asks about an event that %s", (_, start, end, warnings) => {
  const at = (Id: string, start: string, end: string) => ({
    Id,
    ServerStart: `2026-06-16 ${start}:00`,
    ServerEnd: `2026-06-16 ${end}:00`,
  });
  // In server time this ends at 07:50, since Berlin is two hours ahead in summer. The case from
  // 08:00 to 09:59 would overlap if 09:50 were taken as it stands.
  const wholeMorning = { StartDateTime: "2026-06-16 00:00:00", EndDateTime: "2026-06-16 09:50:00" }; // the user's
  const events = [at("visit", "10:00", "11:00"), { Id: "holiday", ...wholeMorning }, at("moved", "08:00", "16:00")];
  const calendar = new DeliveryEngineImpl().getDataModel();
  calendar.processData({ events, users: [], userinfo: {} } as unknown as EventData);
  const times = { start: `2026-06-16 ${start}:00`, end: `2026-06-16 ${end}:00` };
  // Both ids now mean one record. Otherwise the moved event, from 08:00 to 16:00, would overlap
  // with the case from 14:00 to 15:00, which expects no warning.
  addOpenRecordRemoteId("made here", "moved"); // by a sync, while its times were asked for
  const found = findWarnings(times, calendar, { eventId: "made here", begunAt: "2026-06-16 07:40" });
  // The order counts too: findWarnings puts the past before the overlap.
  expect(found.map((text) => (text.includes("past") ? "past" : "overlap"))).toEqual(warnings);
});
