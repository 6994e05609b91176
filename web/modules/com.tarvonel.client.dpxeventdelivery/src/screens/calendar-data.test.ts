// Checks how getCalendarData turns event rows into cards: the split into days, the server's times,
// the order's name and the subject. The cases go through show, which puts one row into a new
// engine's model with processData, without a request, and returns the cards. The device is in New
// York, the user in Berlin and the server's times are in UTC, so mixing up two of these clocks
// changes a result.
process.env["TZ"] = "America/New_York"; // where clocks go forward on 8 March 2026, at 02:00

import { beforeAll, expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxeventdelivery/src/engine";
import type {
  EventData,
  EventRow,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { getCalendarData } from "./calendar-data.ts";

beforeAll(() => {
  // This is the prefix of the event type "ZAVAZ__KLOR_Event__c" used below.
  KLOR.OrgNamespace = "ZAVAZ";
  // The rows' times are Berlin's, one hour ahead of UTC in winter and two in summer.
  DatetimeUtil.setTimezone("Europe/Berlin");
});

function show(row: Partial<EventRow>, data: Partial<EventData> = {}) {
  const model = new DeliveryEngineImpl().getDataModel();
  const times = { StartDateTime: "2026-01-05 08:00:00", EndDateTime: "2026-01-05 09:00:00" };
  // The row is spread last, so a case can replace the default times, even with null.
  const events = [{ Id: "00U1", EventType: "Event", ...times, ...row } as EventRow];
  model.processData({ users: [], userinfo: {}, ...data, events } as EventData);
  return getCalendarData(model);
}

// Start and end are given as month, day and time in 2026; the number after a comma is the day's
// index within a longer event. A part that fills its day ends at 23:59, and an end at exactly
// midnight opens no further day.
it.each([
  ["within a day", "01-05 09:00", "01-05 10:00", ["01-05 09:00 to 01-05 10:00"]],
  ["past midnight", "01-05 22:00", "01-06 01:00", ["01-05 22:00 to 01-05 23:59, 1", "01-06 00:00 to 01-06 01:00, 2"]],
  ["until midnight", "01-05 09:00", "01-06 00:00", ["01-05 09:00 to 01-05 23:59"]],
  ["a whole day", "01-31 00:00", "02-01 00:00", ["01-31 00:00 to 01-31 23:59"]],
  [
    "three days, while the device's clock is changed",
    "03-07 10:00",
    "03-09 09:00",
    ["03-07 10:00 to 03-07 23:59, 1", "03-08 00:00 to 03-08 23:59, 2", "03-09 00:00 to 03-09 09:00, 3"],
  ],
  ["in an hour that the device's clock skips", "03-08 02:15", "03-08 02:45", ["03-08 02:15 to 03-08 02:45"]],
  ["ending days before it begins", "01-05 09:00", "01-03 10:00", ["01-05 09:00 to 01-05 09:00"]],
])("has a part for each day of an event: %s", (_, start, end, parts) => {
  const events = show({ StartDateTime: `2026-${start}:00`, EndDateTime: `2026-${end}:00` });
  // Cuts "2026-01-05 09:00:00" down to "01-05 09:00".
  const time = (value: unknown) => String(value).slice(5, 16);
  expect(
    events.map((event) => {
      expect(event.event_id).toBe("00U1");
      const day = event.multiDayEvent ? `, ${event.multiDayEventIndex}` : "";
      return `${time(event.start)} to ${time(event.end)}${day}`;
    }),
  ).toEqual(parts);
  // The parts share event_id, but each needs an id of its own.
  expect(new Set(events.map(({ id }) => id)).size).toBe(parts.length);
});

it("shows an event around today whose year somebody has mistyped, and doesn't count its days for ever", () => {
  const today = DatetimeUtil.getCurrentDatetime("YYYY-MM-DD");
  const mistyped = [
    { StartDateTime: `${today} 09:00:00`, EndDateTime: "9026-01-05 10:00:00" },
    { StartDateTime: "0206-01-05 09:00:00", EndDateTime: `${today} 10:00:00` },
  ];
  for (const event of mistyped) {
    const days = show(event).map(({ start }) => String(start).slice(0, 10));
    expect(days).toContain(today);
    // From today to the year 9026 there are over two million days, so this bound fails if each of
    // them gets a part.
    expect(days.length).toBeLessThan(1000);
  }
});

it("tells the server's times, also in the hour that comes twice", () => {
  // Berlin's clock goes back from 03:00 to 02:00 that night, so 02:30 is both 00:30 and 01:30 in
  // UTC. Only the stored server time tells which is meant, so it must win over a conversion.
  const night = { StartDateTime: "2026-10-25 02:30:00", EndDateTime: "2026-10-25 03:30:00" };
  const stored = { ServerStart: "2026-10-25 01:30:00", ServerEnd: "2026-10-25 02:30:00" };
  expect(show({ ...night, ...stored })[0]).toMatchObject({
    orignalStartDate: stored.ServerStart,
    orignalEndDate: stored.ServerEnd,
  });
  const wholeDay = { StartDateTime: "2026-07-01 00:00:00", EndDateTime: "2026-07-02 00:00:00" };
  // Without stored times the user's are converted: midnight in Berlin in July is 22:00 UTC on the
  // day before.
  expect(show(wholeDay)[0]).toMatchObject({ orignalStartDate: "2026-06-30 22:00:00" });
});

it.each([
  ["WO-00001", "WO-00001"],
  ["", "New Record"], // made here, and not sent so far
  [null, ""],
])("tells cards and map whether an event is for an order: %j", (WO_Name, woName) => {
  // Null means no order at all, so it must not get the text for an unnamed one.
  expect(show({ WO_Name })[0]!.woName).toBe(woName);
});

it("writes the subject that the org has set for events of its kind", () => {
  const settings = {
    sfEventSubjectSetting: "{Subject}: {WhatId} {WhoId}\\n{StartDateTime} { not a field}({Missing})",
    klorEventSubjetSetting: null,
  };
  const data = {
    settings: settings as EventData["settings"],
    recordIdName: { a0W1: "WO-1" },
    sfEventFieldAndFieldType: { WhatId: "reference", WhoId: "reference", StartDateTime: "datetime" },
  };
  // "$&" and the backslash before "new" must come out as they are, neither read as a replacement
  // pattern nor as a line break. WhoId has no entry in recordIdName, so it leaves nothing behind.
  const row = { Subject: "Cut $& \\new", WhatId: "a0W1", WhoId: "0031" };
  expect(show(row, data)[0]!.techSubject).toBe("Cut $& \\new: WO-1 \n2026-01-05 08:00 ()");
  expect(show({ ...row, EventType: "ZAVAZ__KLOR_Event__c" }, data)[0]!.techSubject).toBe("");
  // With both fields empty, the line break between them must go too.
  const ofEmptyFields = { ...data.settings, sfEventSubjectSetting: "{Location}\\n{WhoId}" };
  expect(show(row, { ...data, settings: ofEmptyFields })[0]!.techSubject).toBe("");
});

it("shows the other events if another module answers with one that has no time, and without names for its subject", () => {
  const settings = { sfEventSubjectSetting: "{Subject} {WhatId}" } as EventData["settings"];
  const missing = { users: null, recordIdName: null, sfEventFieldAndFieldType: null } as unknown as Partial<EventData>;
  // lastingRows drops the row for its missing end, so no card is built.
  expect(show({ EndDateTime: null as never }, missing)).toEqual([]);
  // The space before the empty {WhatId} is trimmed away.
  expect(show({ Subject: "Repair" }, { settings, ...missing })[0]!.techSubject).toBe("Repair");
});
