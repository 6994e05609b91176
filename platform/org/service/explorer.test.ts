/*
 * Plays the explorer client against a running org: first its sync events through a device, then
 * the service's methods through a signed-in technician. Org and device are started once for all
 * tests, so whatever a test changes, such as the page size or a stored place, is still there in
 * the next one.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { type Entry, entryOf, textOf } from "#org/service/envelope";
import { type Device, takeDevice } from "#org/testing/device";
import { signIn } from "#org/testing/visitor";

const SERVICE = "/services/apexrest/ZAVAZ/klor/rest/GearlensServiceIntf";
/**
 * Characters 3 to 14 of an id hold its running number: a0I000000000004EAA gives 4.
 */
const last = (id: unknown) => Number(String(id).slice(3, 15));

let org: Org;
let device: Device;
beforeAll(async () => {
  org = await startOrg();
  device = await takeDevice(org);
});
afterAll(() => org.stop());

/** Downloads the installed base as the client does, page by page. */
async function download(since: Entry[] = []) {
  const [places, products]: [string[], string[]] = [[], []];
  let ask: Entry[] = [{ key: "LAST_INDEX", value: "0" }, ...since];
  for (;;) {
    const { valueMap = [] } = await device.sync("SYNC_GEARLENS_DATA", ask);
    places.push(...(entryOf(valueMap, "ZAVAZ__Site__c")?.values ?? []));
    const list = textOf(valueMap, "ZAVAZ__Installed_Product__c");
    products.push(...JSON.parse(list ?? "[]").map(({ Id }: { Id: string }) => Id));
    // The time of the sync marks the last answer and is what ends the loop. The time in "since"
    // goes out only with the first request.
    const time = textOf(valueMap, "GEARLENS_LAST_SYNC");
    if (time) return { places: places.map(last), products: products.map(last), time };
    // Each request hands back entries of the answer before it: the index, and while CALL_BACK is
    // true also the level and the flag itself.
    const names = textOf(valueMap, "CALL_BACK") === "true" ? ["LEVEL", "LAST_INDEX", "CALL_BACK"] : ["LAST_INDEX"];
    ask = names.map((name) => entryOf(valueMap, name)!);
  }
}

it("brings places and whole trees of products, and later only what has changed", async () => {
  const first = await download();
  expect(first).toMatchObject({ places: [1, 2, 3, 4], products: [4, 1, 5, 6, 2, 3] });
  // With two records a page, the four places and six products no longer fit into one answer, which
  // must neither change their order nor lose any.
  org.switches.pageSize = 2;
  expect(await download()).toMatchObject({ places: first.places, products: first.products });
  org.switches.pageSize = 2000;

  const since = [{ key: "GEARLENS_LAST_SYNC", value: first.time }];
  expect(await download(since)).toMatchObject({ places: [], products: [] });
  expect((await device.sync("GET_DELETE_GEARLENS_DATA", since)).valueMap).toEqual([
    { key: "CALL_BACK", value: "false" },
    { key: "LAST_INDEX", value: "1" },
  ]);
});

it("brings what can be and was measured", async () => {
  const { valueMap } = await device.sync("SYNC_GEARLENS_IB_ATTR", [
    { key: "TOP_LEVEL_IB_IDS", values: ["a0I000000000004EAA"] },
  ]);
  expect(entryOf(valueMap, "IB_ATTRIBUTE_HISTORY")!.values!.map(last)).toEqual([1, 2]);
  expect(entryOf(valueMap, "IB_ATTRIBUTE")!.values!.map(last)).toEqual([1]);
  expect(textOf(valueMap, "CALL_BACK")).toBe("false");
});

it("takes in new places in their order, and tells conflicts by their word", async () => {
  const technician = await signIn(org);
  const attributes = { type: "ZAVAZ__Site__c" };
  // The second record has no name. It fails alone: the first is stored, and the results keep the
  // order of the records.
  const inserted = await technician.post<{ recordsStatus: { recId: string }[] }>(`${SERVICE}/insertRecords/9.0/`, {
    records: [{ attributes, Name: "Hall 3" }, { attributes }],
  });
  expect(inserted.body.recordsStatus).toEqual([
    { success: true, recId: expect.stringMatching(/^a0S/) },
    { success: false, message: "Required field missing: Name" },
  ]);
  const { recId: Id } = inserted.body.recordsStatus[0]!;
  // The empty zip passes, because only numbers, times and ids are refused as empty texts.
  const update = (lastSyncTimestamp: string) =>
    technician.post(`${SERVICE}/updateRecords/9.0/`, {
      lastSyncTimestamp,
      updateRecordsList: [{ objectName: "ZAVAZ__Site__c", records: [{ attributes, Id, ZAVAZ__Zip__c: "" }] }],
    });
  // A sync time after the record's last change lets the update through; an earlier one, as in
  // 2020, is a conflict.
  expect((await update("2100-01-01T00:00:00.000Z")).body).toEqual({ recordsStatus: [{ success: true, recId: Id }] });
  expect((await update("2020-01-01T00:00:00.000Z")).body).toEqual({
    recordsStatus: [{ success: false, recId: Id, message: "LMD conflict" }],
  });
});

it("names filters, actions and rules in the technician's language", async () => {
  const technician = await signIn(org, "de@demo.example");
  const { body } = await technician.post(`${SERVICE}/getUserConfiguration/9.0/`);
  // Lists must have the same length here, but their members may have more fields, so the second
  // rule only has to exist.
  expect(body).toMatchObject({
    filters: [{ name: "Nur Anlagen" }, { name: "Nur installierte" }],
    actions: [{ name: "Als geprüft markieren", action: "INSPECTED" }, { name: "Produktseite öffnen" }],
    dataValidationRules: [{ rule: { errorMessage: "Geben Sie eine Seriennummer ein." } }, {}],
  });
});
