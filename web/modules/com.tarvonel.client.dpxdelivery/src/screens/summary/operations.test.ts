/*
 * Runs `GetContact` and `GetEvent` against a test device with its own database. The contact tests
 * cover the phone numbers and the fallback to the name. The appointment test adds rows and then
 * takes away a column and a table, so its steps build on each other and can't be reordered.
 */
import { beforeAll, expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { GetContact } from "./get-contact.ts";
import { GetEvent } from "./get-event.ts";

const ORDER = "a0W000000000001EAA";
const UNPLANNED_ORDER = "a0W000000000005EAA";

const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});

it("finds every number of a contact, by the names of the fields", async () => {
  const anna = await ask(GetContact, { contactId: "003000000000001AAA", contactName: "Anna Brandt" });
  expect(anna).toMatchObject({
    Id: "003000000000001AAA",
    Name: "Anna Brandt",
    Title: "Plant Manager",
    phoneContacts: [
      { label: "Mobile Phone", value: "+49 170 5550111" },
      { label: "Phone", value: "+49 431 5550111" },
    ],
  });
});

it.each([
  ["isn't on the device", "003000000009999AAA"],
  ["is of no known object", "zzz000000000001EAA"],
])("knows at least the name of a contact that %s", async (_, contactId) => {
  // `toEqual` also rules out an Id or phone numbers in the fallback, which `toMatchObject` would
  // let pass.
  expect(await ask(GetContact, { contactId, contactName: "Eva Falk" })).toEqual({ Name: "Eva Falk" });
});

it("takes the first appointment for an order, whoever keeps it", async () => {
  const timeOf = (workOrderId: string) => ask(GetEvent, { workOrderId });
  // The expected texts depend on the zone and the format, so both are set before the first
  // question.
  DatetimeUtil.setTimezone("Europe/Berlin");
  DatetimeUtil.setDateFormat("DD.MM.YYYY");
  expect(await timeOf(ORDER)).toMatchObject({ time: "08:00" });
  expect(await timeOf(UNPLANNED_ORDER)).toBe(false);

  // Stored times are in UTC: 04:30 in June is 06:30 in Berlin. This event starts before the one at
  // 08:00 and so takes its place.
  const event = { ZAVAZ__WhatId__c: ORDER, ZAVAZ__StartDateTime__c: "2026-06-16 04:30:00" }; // made here
  device.run(insertInto("ZAVAZ__KLOR_Event__c", { Id: "a1E000000000999EAA", ...event }));
  expect(await timeOf(ORDER)).toEqual({ time: "06:30", date: "Tue 16.06.2026" });

  // 23:00 UTC is already 01:00 on the 16th in Berlin. The 15th is expected, because a whole-day
  // event must not be converted.
  const day = "2026-06-15 23:00:00"; // would be the 16th in the technician's zone
  const wholeDay = { WhatId: ORDER, StartDateTime: day, ActivityDateTime: day, IsAllDayEvent: "true" } as const;
  device.run(insertInto("Event", { Id: "00U000000000999EAA", ...wholeDay }));
  expect(await timeOf(ORDER)).toEqual({ time: "", date: "Mon 15.06.2026" });

  device.run("ALTER TABLE ZAVAZ__KLOR_Event__c RENAME COLUMN ZAVAZ__WhatId__c TO Hidden__c"); // not everybody may see what they are for
  // The stored description has to name the column as the table now does.
  device.run(
    "UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '\"ZAVAZ__WhatId__c\"', '\"Hidden__c\"')",
  );
  // A failed read would make `GetEvent` answer false, so the unchanged answer shows that the
  // standard events are still read.
  expect(await timeOf(ORDER)).toEqual({ time: "", date: "Mon 15.06.2026" });

  device.run("DROP TABLE ZAVAZ__KLOR_Event__c"); // not everybody may see the package's events
  await device.readMetadata();
  expect(await timeOf(ORDER)).toEqual({ time: "", date: "Mon 15.06.2026" });
});
