/*
 * These tests drive the download events of the sync service through a device and check what it
 * would receive. One org serves the whole file, while each test gets a device of its own from
 * takeDevice. The expectations compare record ids, which idsIn groups by object and last shortens
 * to plain numbers. Switches belong to the shared org, so a test that changes one has to set it
 * again for the tests after it.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { entryOf, textOf } from "#org/service/envelope";
import { type Device, idsIn, takeDevice } from "#org/testing/device";

let org: Org;
let device: Device;

beforeAll(async () => {
  org = await startOrg();
});
beforeEach(async () => {
  device = await takeDevice(org);
});
afterAll(() => org.stop());

/**
 * Drops the three-character prefix and anything after the fifteenth character:
 * "a0W000000000008EAA" gives "000000000008", and so 8.
 */
const last = (id: string) => Number(id.slice(3, 15));

it("names appointments with everything around them, but nothing that stays on the server", async () => {
  const ids = idsIn(await device.sync("EVENT_SYNC"));
  expect(ids["Event"]!.map(last)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11]);
  // Without a comparator, sort compares numbers as text, which puts 12 and 13 before 2.
  expect(ids["ZAVAZ__Service_Order__c"]!.map(last).sort()).toEqual([1, 12, 13, 2, 3, 4]); // 4 is referred to by a short id
  expect(ids["Case"]!.map(last)).toEqual([1]);
  expect(ids["ZAVAZ__Service_Order_Line__c"]!.map(last)).toContain(4);

  const others = idsIn(await (await takeDevice(org, "de@demo.example")).sync("EVENT_SYNC"));
  expect(others["ZAVAZ__Service_Order__c"]!.map(last)).toEqual([40]);
});

it("hands out each record once, page by page, and never what the device has already", async () => {
  // Pages by criteria hold five ids for each record of the page size, here 100, so the 412
  // products alone need five pages.
  org.switches.pageSize = 20;
  // Starts with an id that the device has already: if it came again, the set below would be
  // smaller than the list.
  const seen: string[] = ["001000000000001AAA"];
  let page = await device.sync("DOWNLOAD_CREITERIA_SYNC");
  expect(entryOf(page.valueMap, "DOWNLOAD_CRITERIA_OBJECTS")!.values).toContain("Product2");
  let pages = 0;
  while (textOf(page.valueMap, "CALL_BACK") === "true") {
    const place = { key: "LAST_INDEX", value: textOf(page.valueMap, "LAST_INDEX")! };
    // LAST_INDEX only tells at which object to go on, and the ids in seen keep the records of
    // earlier pages from coming again.
    page = await device.sync("DOWNLOAD_CREITERIA_SYNC", [place], seen);
    seen.push(...Object.values(idsIn(page)).flat());
    pages++;
  }
  org.switches.pageSize = 2000;
  expect(pages).toBeGreaterThan(4);
  expect(new Set(seen).size).toBe(seen.length);
  expect(seen.filter((id) => id.startsWith("01t"))).toHaveLength(412);
  expect(seen).not.toContain("001000000000004AAA"); // belongs to the dispatcher
  expect(seen).not.toContain("a0K000000000004EAA"); // stock on somebody else's shelf
});

it("fetches records with the names of others, and tells which ones are out of reach", async () => {
  const [order, somebodyElses] = ["a0W000000000008EAA", "00U000000000012EAA"];
  const [record] = await device.fetch("ZAVAZ__Service_Order__c", [order]);
  expect(record).toMatchObject({
    Name: "WO-00008",
    ZAVAZ__Case__r: { Id: "500000000000002AAA", CaseNumber: "00001031" },
    ZAVAZ__Customer_Down__c: false,
  });
  expect(record).not.toHaveProperty("ZAVAZ__Scheduled_Date_Time__c");
  const { valueMap } = await device.sync("TX_FETCH", [{ key: "TX_OBJECT", value: "Event", values: [somebodyElses] }]);
  expect(valueMap).toEqual([
    { values: [] },
    { key: "SAFE_TO_DELETE", valueMap: [{ key: "Event", values: [somebodyElses] }] },
  ]);
});

it("tells after an initial download which appointments stay", async () => {
  const started = textOf((await device.sync("EVENT_SYNC")).valueMap, "LAST_SYNC")!;
  const update = await device.sync("GET_UPDATE", [{ key: "LAST_SYNC_TIME", value: started }]);
  expect(textOf(update.valueMap, "LAST_SYNC")).toBe(started);
  expect(idsIn(update)["Event"]).toEqual([]);
  // Appointment 10 was part of the initial download but isn't among those that stay.
  expect(idsIn(update, "REC_IDS")["Event"]!.map(last)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 11]);
});
