// Runs the calendar's engine against a test org and a technician's device with an SQL database.
// Requests change the device's tables and log, and a sync takes the changes to the org. The tests
// share one org, device and engine and build on each other's events, so their order matters, and
// changed settings or rights have to be put back. Stored times are in server time. The runtime's
// zone differs from Berlin, the user's, so code that used the runtime's clock would give other
// hours.
process.env["TZ"] = "America/New_York"; // the technician's own clock shows Berlin's time

import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { ExtensionRunner } from "#lib/api";
import { type Manifest, Module } from "#lib/core";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import type { OpenPage } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/open-page";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { EventRow, NewEvent } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";
import { type Org, startOrg } from "#org/org";
import manifest from "../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl } from "./engine.ts";
import "./module.ts";

const PACKAGE_EVENT = "ZAVAZ__KLOR_Event__c";
const WORK_ORDER = "a0W000000000001EAA";
/**
 * The number ends the id's digits: 3, for example, makes SEALS 00U000000000003EAA.
 */
const [REPAIR, INSPECTION, SEALS, TRAINING] = [1, 2, 3, 6].map((number) => `00U00000000000${number}EAA`) as string[];
const CLINIC_VISIT = "a0E000000000001EAA";

let org: Org;
let technician: Technician;
let engine: DeliveryEngineImpl;
/**
 * Counts the calls of onReady, by which tests see that the engine has finished another load.
 */
let loads = 0;

beforeAll(async () => {
  org = await startOrg();
  // Comes before the technician starts, so that the device's first configuration already includes
  // the change.
  org.happen("the configuration changes"); // by which the package's events can take whole days
  technician = await Technician.start(org);
  new Module(KLOR.getClient(), manifest as Manifest).resolveDefinitions();
  DatetimeUtil.setTimezone("Europe/Berlin");
  engine = new DeliveryEngineImpl();
  await engine.initAsync({ handler: () => {} });
  await engine.run({ onReady: { handler: () => loads++ } });
});
// Some tests make the device refuse statements. Lifting that here keeps a failed test from
// spoiling the next one.
afterEach(() => {
  technician.device.refused = undefined;
});
// Stops things in the reverse order of their start, as the engine needs the device and the device
// the org.
afterAll(async () => {
  engine.destroy();
  await technician.stop();
  await org.stop();
});

/**
 * Gives the device's row, or undefined if there is none. What the org has is read with askOrg.
 */
const stored = (table: string, id: string) => technician.device.read(`SELECT * FROM ${table} WHERE Id = '${id}'`)[0];
/**
 * Changes that wait to be sent. An empty list shows that a refused change has left nothing behind
 * for the next sync.
 */
const logged = () => technician.device.read("SELECT Id, operation FROM ClientSyncLog");

/**
 * Takes server times. The optional row is what the technician had on screen, and only the test
 * about conflicts passes it.
 */
function move(recordId: string, startDate: string, endDate: string, shown?: EventRow) {
  return request(engine, "DPXEVENTDELIVERY.UPDATE_EVENT_DATE", { recordId, startDate, endDate, shown });
}

/**
 * By default a shift of four hours across the start of summer time: 22:00 to 02:00 for the server,
 * which is 23:00 to 04:00 in Berlin.
 */
function create(event: Partial<NewEvent> = {}) {
  return request(engine, "DPXEVENTDELIVERY.SAVE_NEW_EVENT", {
    type: "create",
    objectName: "Event",
    startDateTime: "2026-03-28 22:00:00",
    endDateTime: "2026-03-29 02:00:00",
    subject: "Night shift",
    description: "",
    ...event,
  });
}

it("shows each event by the user's clock, with what it is for", async () => {
  const model = engine.getDataModel();
  // The model's records give Date objects, whereas the rows in __eventData hold times as strings.
  expect(model.getEventById(REPAIR!)!.getStartDateTime()).toEqual(expect.any(Date));
  const rowOf = (id: string) => model.__eventData.find(({ Id }) => Id === id);
  expect(rowOf(REPAIR!)).toMatchObject({
    StartDateTime: expect.stringContaining("08:00:00"),
    WO_Name: "WO-00001",
    AccountName: "Northfield Dairy",
    Priority: "High",
    Color: "#F75D59",
  });
  // A package event carries the standard field names beside its own, and both hold the user's
  // time.
  expect(rowOf(CLINIC_VISIT)).toMatchObject({
    EventType: PACKAGE_EVENT,
    Subject: "Clinic visit",
    StartDateTime: expect.stringContaining("11:00:00"),
    ZAVAZ__StartDateTime__c: expect.stringContaining("11:00:00"),
    WO_City: "Kiel",
  });
  const training = rowOf(TRAINING!)!;
  // The end is the midnight after the last day, so a single whole day is exactly P1D long.
  expect(DatetimeUtil.getDurationBetween(training.StartDateTime, training.EndDateTime).toString()).toBe("P1D");
  expect(model.__eventData.map(({ Subject }) => Subject)).not.toContain("Weekly series");
  expect(Object.values(model.getRecordIdName()!)).toContain("WO-00004"); // the subjects of such events name it
});

it("tells every time that the office's subjects name by the user's clock, also on events of whole days", async () => {
  const { device } = technician;
  // The subject's template names two time fields, and the reminder must be converted like the
  // start: 07:15 for the server is 08:15 in Berlin in January.
  device.run("INSERT INTO MobileDeviceSettings VALUES ('IPAD006_SET005', '{StartDateTime}, call {ReminderDateTime}')");
  device.run("UPDATE Event SET ReminderDateTime = '2026-01-05 07:15:00'");
  const { events } = await request(engine, "DPXEVENTDELIVERY.GET_EVENT_DATA");
  // Undone before the checks, so that a failure doesn't pass the setting on to later tests.
  device.run("UPDATE Event SET ReminderDateTime = ''");
  device.run("DELETE FROM MobileDeviceSettings WHERE setting_id = 'IPAD006_SET005'");
  // On the whole-day event, the start stays at midnight while the reminder still moves by an hour.
  expect([REPAIR, TRAINING].map((id) => events.find(({ Id }) => Id === id))).toMatchObject([
    { StartDateTime: expect.stringContaining("08:00:00"), ReminderDateTime: "2026-01-05 08:15:00" },
    { StartDateTime: expect.stringContaining("00:00:00"), ReminderDateTime: "2026-01-05 08:15:00" },
  ]);
});

// The event starts on 5 January at 00:00. An end on 7 January stays, but an end equal to the start
// becomes the next midnight, so that the event covers a day. Midnight isn't shifted to 01:00, as a
// time of day would be.
it.each([
  ["2026-01-07 00:00:00", "2026-01-07 00:00:00"],
  ["2026-01-05 00:00:00", "2026-01-06 00:00:00"],
  ["", "2026-01-06 00:00:00"],
])("shows whole days of the package without their day and length: until %j", async (end, shownEnd) => {
  const Id = "a0E000000000099EAA";
  const columns = "Id, ZAVAZ__IsAllDayEvent__c, ZAVAZ__StartDateTime__c, ZAVAZ__EndDateTime__c";
  technician.device.run(
    `INSERT INTO ${PACKAGE_EVENT} (${columns}) VALUES ('${Id}', 'true', '2026-01-05 00:00:00', '${end}')`,
  );
  const { events } = await request(engine, "DPXEVENTDELIVERY.GET_EVENT_DATA");
  technician.device.run(`DELETE FROM ${PACKAGE_EVENT} WHERE Id = '${Id}'`);
  const days = { StartDateTime: "2026-01-05 00:00:00", EndDateTime: shownEnd };
  expect(events.find((event) => event.Id === Id)).toMatchObject(days);
});

it("names customers also when another event is for something that has no name", async () => {
  const { device } = technician;
  // Makes reading the names of sites fail, while those of the other objects can still be read.
  device.run("ALTER TABLE ZAVAZ__Site__c RENAME COLUMN Name TO Number");
  // Gives one event such a site, so that its failing lookup runs beside the one for the repair's
  // customer.
  device.run(`UPDATE Event SET WhatId = 'a0S000000000001EAA' WHERE Id = '${TRAINING}'`);
  await engine.refreshData();
  const repair = engine.getDataModel().__eventData.find(({ Id }) => Id === REPAIR);
  expect(repair).toMatchObject({ AccountName: "Northfield Dairy" });
  device.run(`UPDATE Event SET WhatId = '' WHERE Id = '${TRAINING}'`);
  device.run("ALTER TABLE ZAVAZ__Site__c RENAME COLUMN Number TO Name");
});

// Only the first row's value leads to the package's page; the other values, and a missing setting,
// lead to the page for standard events.
it.each([
  ["Tarvonel Event", "KLOREVT_001"],
  ["Event", "EVT_001"],
  ["Salesforce Event", "EVT_001"],
  [undefined, "EVT_001"],
])("makes new events on the page that the org wants: %s", async (value, processId) => {
  technician.device.run("DELETE FROM MobileDeviceSettings WHERE setting_id = 'GLOB001_GBL025'");
  if (value) technician.device.run(`INSERT INTO MobileDeviceSettings VALUES ('GLOB001_GBL025', '${value}')`);
  const answer = await request(engine, "DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS");
  expect(answer?.data.map(({ process_unique_id }) => process_unique_id)).toEqual([processId]);
});

it("has colours for priorities where the org has set none", async () => {
  technician.device.run("DELETE FROM MobileDeviceSettings WHERE setting_id IN ('IPAD006_SET001', 'IPAD006_SET002')");
  technician.device.run("INSERT INTO MobileDeviceSettings VALUES ('IPAD006_SET002', '')");
  const colors = await request(engine, "DPXEVENTDELIVERY.GET_PRIORITY_COLORS");
  expect(colors).toEqual({ High: "#F75D59", Medium: "", Low: "#C9BE62", Other: "#4E8975" });
});

it("opens events to look at and to change, and says where there is no page for it", async () => {
  const launchConsoleApp = vi.fn();
  // Replaces the launcher, so that the test sees which app and options are asked for without
  // opening a page.
  Object.assign(technician.device.application, { launchConsoleApp });
  const pages = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxevent.platformspecifics")!;
  pages.showRecord({ key: REPAIR! });
  const options = { KLOR_processId: "EVT_VIEW", KLOR_recordId: REPAIR, KLOR_record: expect.anything() };
  // showRecord gives nothing to wait for, so the test polls until the launcher has been called.
  await expect.poll(() => launchConsoleApp.mock.calls).toEqual([["dpxdelivery", options]]);

  const callback = vi.fn();
  pages.editRecord({ key: CLINIC_VISIT, callback });
  await expect.poll(() => callback.mock.calls).toEqual([["KLOREVT_004", CLINIC_VISIT, expect.anything()]]);

  // Starts listening before the page is asked for, or the event could pass unheard.
  const nextView = technician.device.hears("DPXDELIVERY.VIEW_LOADED");
  KLOR.getClient().addApplicationParameter("client-type", "laptop");
  // No page is set up for this record, so both calls end in a message to the technician.
  pages.showRecord({ key: "00T000000000001EAA" });
  await nextView; // on laptops, a save waits for this event
  KLOR.getClient().addApplicationParameter("client-type", "mobile");
  pages.editRecord({ key: "00T000000000001EAA", callback });
  await expect
    .poll(() => technician.messages.map(({ text }) => text))
    .toEqual([
      expect.stringContaining("View not configured"),
      expect.stringContaining("edit process is not associated"),
    ]);
});

// The last column turns a plain name into the object's own: EndDateTime stays as it is for Event
// and becomes ZAVAZ__EndDateTime__c for the package.
it.each([
  ["Event", "EVT", "Subject", (name: string) => name],
  [PACKAGE_EVENT, "KLOREVT", "Name", (name: string) => `ZAVAZ__${name}__c`],
])("takes whole days by the user's clock as long as its page says so: %s", async (_, pages, title, field) => {
  // Sets the flag, saves, closes the page and returns the row that the calendar then shows. It
  // finds the row by its subject, so there may be only one "Day off" at a time.
  const save = async (page: OpenPage, isWholeDay: boolean) => {
    const record = page.engine.getTargetData()!.getData()!.getRawValues();
    // A boolean here, though the calendar's rows give the flag back as "true" or "false".
    record[field("IsAllDayEvent")] = isWholeDay;
    expect(await page.save()).not.toHaveProperty("stoppedBy");
    page.close();
    await engine.refreshData();
    return engine.getDataModel().__eventData.find(({ Subject }) => Subject === "Day off")!;
  };
  const dayOf = (day: number) => ({
    StartDateTime: `2026-06-${day} 00:00:00`,
    EndDateTime: `2026-06-${day + 1} 00:00:00`,
  });
  const page = await technician.open(`${pages}_001`);
  page.type(title, "Day off");
  // In June Berlin is two hours ahead: 22:30 on the 15th is 00:30 on the 16th, and the end below
  // is midnight after the 16th. The half hour is dropped, and the event covers the 16th.
  page.type(field("StartDateTime"), "2026-06-15 22:30:00");
  page.type(field("EndDateTime"), "2026-06-16 22:00:00");
  const { Id, ...created } = await save(page, true);
  expect(created).toMatchObject({ IsAllDayEvent: "true", ...dayOf(16) });
  const change = await technician.open(`${pages}_004`, Id);
  change.type(field("StartDateTime"), "2026-06-16 22:00:00");
  change.type(field("EndDateTime"), "2026-06-17 22:00:00");
  expect(await save(change, true)).toMatchObject({ IsAllDayEvent: "true", ...dayOf(17) });
  // Only the flag changes. The event keeps 22:00 on the 16th as its server start, which is
  // midnight in Berlin, so the calendar still shows the same span.
  const withTimes = await save(await technician.open(`${pages}_004`, Id), false);
  expect(withTimes).toMatchObject({ IsAllDayEvent: "false", ServerStart: "2026-06-16 22:00:00", ...dayOf(17) });

  const open = await technician.open(`${pages}_004`, Id);
  // This is noon in Berlin on the 17th. As a whole day, the event has to run on to the next
  // midnight, 22:00 for the server.
  open.type(field("EndDateTime"), "2026-06-17 10:00:00");
  open.engine.getTargetData()!.getData()!.getRawValues()[field("IsAllDayEvent")] = true;
  await open.save();
  expect(open.valueOf(field("EndDateTime"))).toBe("2026-06-17 22:00:00"); // what the next save goes by
  open.close();
  // Otherwise the next row of the table could find this event under the same subject.
  await request(engine, "DPXEVENTDELIVERY.DELETE_EVENT_DATA", { recordId: Id });
});

it("leaves an event to the colleague for whom it was planned on its page", async () => {
  const field = "ZAVAZ__Technician__c";
  // Puts the technician's field on the page in place of the one for the location.
  technician.device.run(`UPDATE SFPageLayout SET page_data = replace(page_data, 'ZAVAZ__Location__c', '${field}')`);
  // Drops what the device has cached, so that the page is built from the changed layout.
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  const page = await technician.open("KLOREVT_001");
  page.type("Name", "Second pair of hands");
  page.type(field, "a0M000000000002EAA");
  await page.save();
  page.close();
  const query = `SELECT ${field} AS technician FROM ${PACKAGE_EVENT} WHERE Name = 'Second pair of hands'`;
  // The colleague entered on the page stays; the engine's own new events get the id ending in 1EAA
  // instead.
  expect(technician.device.read(query)).toEqual([{ technician: "a0M000000000002EAA" }]);
});

it("takes moved, new and deleted events to the org", async () => {
  // Undefined means that the change was stored; a failure would resolve to an object with an
  // error.
  expect(await move(REPAIR!, "2026-03-29 00:30:00", "2026-03-29 01:30:00")).toBeUndefined();
  // This event took a whole day. Moving it to a span of 90 minutes must also clear its flag, as
  // the org's answer shows below.
  expect(await move(TRAINING!, "2026-04-01 08:00:00", "2026-04-01 09:30:00")).toBeUndefined();
  expect(await move(CLINIC_VISIT, "2026-04-02 08:00:00", "2026-04-02 08:45:00")).toBeUndefined();
  const own = await create({ whatId: WORK_ORDER });
  const ofPackage = await create({ objectName: PACKAGE_EVENT, subject: "Stock-taking" });
  const discarded = await create({ subject: "Typed in error" });
  // An event that the org knows, one that was never sent, and one that doesn't exist: deleting
  // reports no error for any of them.
  for (const recordId of [INSPECTION!, discarded.recordId!, "00U000000000999EAA"]) {
    expect(await request(engine, "DPXEVENTDELIVERY.DELETE_EVENT_DATA", { recordId })).toBeUndefined();
  }
  // Creating and deleting cancel out before the sync, so the org never hears of this event.
  expect(logged()).not.toContainEqual(expect.objectContaining({ Id: discarded.recordId }));
  // A standard event belongs to the user, a package event to the technician's own record.
  expect(stored("Event", own.recordId!)).toMatchObject({ OwnerId: "005000000000001AAA" });
  expect(stored(PACKAGE_EVENT, ofPackage.recordId!)).toMatchObject({ ZAVAZ__Technician__c: "a0M000000000001EAA" });

  await engine.refreshData();
  const shown = engine.getDataModel().__eventData.filter(({ Subject }) => Subject === "Night shift");
  // Four real hours look like five, because Berlin's clock skips from 02:00 to 03:00 that night.
  expect(shown).toMatchObject([{ StartDateTime: "2026-03-28 23:00:00", EndDateTime: "2026-03-29 04:00:00" }]);

  // The changes have been stored only on the device so far; from here on the org itself is asked.
  expect(await technician.sync()).toBe(true);
  const events = await technician.askOrg(
    "SELECT Id, Subject, StartDateTime, IsAllDayEvent, DurationInMinutes, WhatId FROM Event",
  );
  const start = (time: string) => ({ StartDateTime: expect.stringContaining(time) });
  expect(events).toContainEqual(expect.objectContaining({ Id: REPAIR, ...start("2026-03-29T00:30:00") }));
  expect(events).toContainEqual(
    expect.objectContaining({ Id: TRAINING, IsAllDayEvent: false, DurationInMinutes: 90, ...start("04-01T08:00:00") }),
  );
  const shift = { Subject: "Night shift", WhatId: WORK_ORDER, ...start("2026-03-28T22:00:00") };
  expect(events).toContainEqual(expect.objectContaining(shift));
  expect(events.map(({ Id }) => Id)).not.toContain(INSPECTION);
  expect(events.map(({ Subject }) => Subject)).not.toContain("Typed in error");
  const others = await technician.askOrg(`SELECT Name, ZAVAZ__DurationInMinutes__c FROM ${PACKAGE_EVENT}`);
  // The move gave just a start and an end, 08:00 and 08:45, so the length was worked out from
  // them.
  expect(others).toContainEqual({ Name: "Clinic visit", ZAVAZ__DurationInMinutes__c: 45 });
  expect(others).toContainEqual(expect.objectContaining({ Name: "Stock-taking" }));
});

it("asks which time holds when the office has moved an event while it was being moved here, and only then", async () => {
  const conflicts = () => technician.device.read("SELECT Id FROM ClientSyncConflict");
  await engine.refreshData();
  const shown = engine.getDataModel().__eventData.find(({ Id }) => Id === SEALS)!;
  // Joins the day of the shown start with a time, which move then takes as server time.
  const at = (time: string) => `${shown.StartDateTime.split(" ")[0]} ${time}:00`;
  // Stores the first move and sends it, so that the device and the org agree again.
  await move(SEALS!, at("10:00"), at("10:30"), shown);
  expect(await technician.sync()).toBe(true);
  // The row on screen is out of date by now, but only through the technician's own move, so there
  // is nothing to ask.
  await move(SEALS!, shown.ServerStart!, shown.ServerEnd!, shown); // moved back at once
  expect([conflicts(), stored("Event", SEALS!)!["StartDateTime"]]).toEqual([[], shown.ServerStart]);
  expect(await technician.sync()).toBe(true);
  const times = { StartDateTime: at("08:00"), EndDateTime: at("09:00") };
  // Changes the event in the org, and the sync below brings the new times to the device.
  await (await Office.open(org)).change("Event", { Id: SEALS!, ...times });
  expect(await technician.sync()).toBe(true);
  expect(stored("Event", SEALS!)).toMatchObject(times);
  // Now the stored times come from the office and differ from those on screen, which makes a
  // conflict.
  await move(SEALS!, at("12:00"), at("12:30"), shown);
  expect(conflicts()).toEqual([{ Id: SEALS }]);
  // Settles the conflict in favour of the device, so that the sync can send the move and no
  // conflict is left for later tests.
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("says when nothing could be stored, and leaves the event as it was", async () => {
  const before = stored("Event", SEALS!);
  technician.device.refused = "ClientWriteIntent"; // every write leaves its note there
  // Moving, creating and deleting must each report the failure and leave neither a changed row nor
  // an entry in the log.
  expect(await move(SEALS!, "2026-05-01 08:00:00", "2026-05-01 09:00:00")).toHaveProperty("error");
  expect(await create()).toHaveProperty("error");
  expect(await request(engine, "DPXEVENTDELIVERY.DELETE_EVENT_DATA", { recordId: SEALS! })).toHaveProperty("error");
  expect(stored("Event", SEALS!)).toEqual(before);
  expect(logged()).toEqual([]);
});

it("deletes only unsent events where the technician may delete none", async () => {
  const describe = await shareDescribe("Event");
  // Created while everything is still allowed and not synced, so it exists only on the device.
  const { recordId } = await create({ subject: "Typed in error" });
  // Changes the shared description in place, which the engine then goes by until it is set back
  // below.
  Object.assign(describe, { deletable: false });
  const remove = (recordId: string) => request(engine, "DPXEVENTDELIVERY.DELETE_EVENT_DATA", { recordId });
  // The org knows the first event, so deleting it needs the right. The second was never sent and
  // can go without it.
  expect([await remove(SEALS!), await remove(recordId!)]).toEqual([{ error: expect.any(String) }, undefined]);
  Object.assign(describe, { deletable: true });
  expect([stored("Event", SEALS!), stored("Event", recordId!)]).toEqual([expect.anything(), undefined]);
});

// Being unable to write one of the two times is enough to refuse both a move and a new event.
it.each(["StartDateTime", "EndDateTime"])(
  "moves and plans no event where the technician may only read its %s",
  async (name) => {
    const { fields } = await shareDescribe("Event");
    const time = fields.find((field) => field.name === name)!;
    const before = stored("Event", SEALS!);
    Object.assign(time, { createable: false, updateable: false });
    expect(await move(SEALS!, "2026-05-01 08:00:00", "2026-05-01 09:00:00")).toHaveProperty("error");
    expect(await create()).toHaveProperty("error");
    // Given back before the checks, so that a failure doesn't leave the field closed for later
    // tests.
    Object.assign(time, { createable: true, updateable: true });
    expect(stored("Event", SEALS!)).toEqual(before);
    expect(logged()).toEqual([]);
  },
);

it("takes a moved event to the org also when the office has closed the field for its length", async () => {
  const length = findObject("Event")!.field("DurationInMinutes")!;
  // Closes the field in the org. The device learns of it only through the configuration sync
  // below.
  Object.assign(length, { updateable: false });
  org.happen("the configuration changes");
  await technician.sync("CONFIG");
  await move(SEALS!, "2026-05-01 08:00:00", "2026-05-01 12:00:00");
  await technician.sync();
  Object.assign(length, { updateable: true });
  const [seals] = await technician.askOrg(`SELECT EndDateTime FROM Event WHERE Id = '${SEALS}'`);
  // The new end has arrived although the length itself couldn't be written.
  expect(seals!["EndDateTime"]).toContain("2026-05-01T12:00:00");
  expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
});

it("keeps the calendar that it has when the events can't be read, and says so", async () => {
  const notices = technician.device.application as unknown as Application;
  const showQuickMessage = vi.spyOn(notices.getApplicationQuickMessageHandler(), "showQuickMessage");
  const [events, before] = [engine.getDataModel().__eventData, loads];
  // The device refuses statements that contain this text, so here reading the events fails and not
  // writing.
  technician.device.refused = "FROM `Event`";
  await engine.refreshData();
  // Compares identity: the model must keep the very same array, not an equal copy.
  expect(engine.getDataModel().__eventData).toBe(events);
  expect(loads).toBe(before + 1); // the views wait for it even if nothing could be read
  expect(showQuickMessage).toHaveBeenCalledOnce();
});

it("plans and moves no events of an office that does so itself", async () => {
  // These lists belong to the org's shared data. They are changed in place, so every push needs
  // its pop at the end.
  const { Technician: rights } = readData<{ Technician: Record<"given" | "final", string[]> }>("rights");
  rights.given.push("Event");
  rights.final.push("Event");
  // The changed rights take effect on the device only once they have been synced.
  expect(await technician.sync("CONFIG")).toBe(true);
  expect(await create()).toEqual({ error: "Only the office can plan events." });
  const moved = await move(SEALS!, "2026-01-05 09:00:00", "2026-01-05 10:00:00");
  expect(moved).toEqual({ error: "Only the office can move this event." });
  // Removes just the "Event" added above, as it is still the last item in both lists.
  for (const list of [rights.given, rights.final]) list.pop();
  expect(await technician.sync("CONFIG")).toBe(true);
});

it("still has its events when the office lets the technician see no cases any more", async () => {
  // The org now refuses to describe cases, yet the sync must succeed and the calendar must still
  // be read.
  org.switches.mishaps = [{ kind: "forbidden", on: "/Case/describe" }];
  expect(await technician.sync("CONFIG")).toBe(true);
  org.switches.mishaps = [];
  const { events } = await request(engine, "DPXEVENTDELIVERY.GET_EVENT_DATA");
  expect(events.map(({ Id }) => Id)).toContain(SEALS);
  // Fetches the description of cases again, now that the org gives it out.
  await technician.sync("CONFIG");
});

it("reads the events anew when a page has saved one", async () => {
  // Tells the engine which types of record a page has saved, as a real save would.
  const save = (...types: string[]) =>
    ExtensionRunner.run(engine, "com.tarvonel.client.onDataChange", {
      type: "EDIT",
      changedData: types.map((type) => ({ attributes: { type } })),
    });
  const before = loads;
  // A saved order alone causes no load. The second save names two types of event but causes a
  // single load, so the count rises by exactly one over both calls.
  await save("ZAVAZ__Service_Order__c");
  await save("ZAVAZ__Service_Order__c", "Event", PACKAGE_EVENT);
  await expect.poll(() => loads).toBe(before + 1);
});

it("still sends a moved event when the power went right after the move", async () => {
  // Not awaited yet: the test has to step in while the move is still under way.
  const moving = move(SEALS!, "2026-05-02 08:00:00", "2026-05-02 09:00:00");
  // Waits for the moment at which the row has its new start but the request hasn't been awaited to
  // its end.
  await expect.poll(() => stored("Event", SEALS!)!["StartDateTime"]).toBe("2026-05-02 08:00:00");
  // Lets the device answer no further requests, as if the power had gone at this point.
  technician.device.requestsLeft = 0;
  await moving;
  // After the restart, the sync has to find the move from what the device had stored by then.
  await technician.restart();
  expect(await technician.sync()).toBe(true);
  const [seals] = await technician.askOrg(`SELECT StartDateTime FROM Event WHERE Id = '${SEALS}'`);
  expect(seals!["StartDateTime"]).toContain("2026-05-02T08:00:00");
});

it("keeps a service event that was planned among the lines of its order, and where it was moved since", async () => {
  const { device } = technician;
  const fields = ["StartDateTime__c", "EndDateTime__c"].map((name) => `ZAVAZ__${name}`);
  // the page doesn't fill the technician in
  const shown = ["ZAVAZ__Technician__c", ...fields, "Name"].map(
    (name, at) => `'$.details[1].fields[${at}].fieldDetail.ZAVAZ__Field_API_Name__c', '${name}'`,
  );
  // Turns the labour lines of the order's page into package events, by giving the layout another
  // object and its first four fields other names.
  device.run(`UPDATE SFPageLayout SET page_data = json_set(page_data, ${shown},
    '$.details[1].DetailLayout.ZAVAZ__Object_Name__c', '${PACKAGE_EVENT}') WHERE page_layout_id = 'PL_WO_EDIT'`);
  // The component has to name the same object as the layout, and the parent column ties each line
  // to its order.
  device.run(`UPDATE SFProcessComponent SET object_name = '${PACKAGE_EVENT}', parent_column = 'ZAVAZ__WhatId__c',
    expression_id = '', value_mapping_id = '' WHERE Id = 'C_WO_EDIT_LABOUR'`);
  const page = await technician.open("WO_EDIT", "a0W000000000003EAA");
  const now = DatetimeUtil.getCurrentDatetimeGMT();
  // Start and end are both the current time, and the technician is left out as on a real page.
  await page.grid("Labour").add({ Name: "Return visit", ...Object.fromEntries(fields.map((field) => [field, now])) });
  await page.save();
  const visits = `FROM ${PACKAGE_EVENT} WHERE Name = 'Return visit'`;
  const [visit] = device.read<{ Id: string }>(`SELECT Id ${visits}`);
  const start = DatetimeUtil.manipulateDatetime(now, "hours", 3);
  // Moves the visit by three hours in the calendar while the order's page still holds the old
  // start.
  await move(visit!.Id, start, start);
  // The line wasn't edited on the page, so saving must not write its old times over the move.
  await page.save(); // the page stays open
  expect(await technician.sync()).toBe(true);
  await page.save(); // the open page still has no technician for the visit
  page.close();
  const kept = `SELECT ZAVAZ__StartDateTime__c AS start, ZAVAZ__Technician__c <> '' AS isSomebodys ${visits}`;
  // The visit has kept the moved start and a technician through both later saves and the sync.
  expect(device.read(kept)).toEqual([{ start, isSomebodys: 1 }]);

  // a technician who can't come gives the visit back to the office
  const later = await technician.open("WO_EDIT", "a0W000000000003EAA");
  // An edit of the field counts, unlike a technician whom the page has merely never filled in.
  later.grid("Labour").edit(0, { ZAVAZ__Technician__c: "" });
  await later.save();
  expect(device.read(`SELECT ZAVAZ__Technician__c AS technician ${visits}`)).toEqual([{ technician: "" }]);
});
