/*
 * Runs two operations against a test device that is opened once for both tests. Nothing resets the
 * device between the tests, so changes made by the first are still there in the second.
 */
import { beforeAll, expect, it } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { FindSelectedIBRecordInLocalDB } from "./find-selected-ib-record.ts";
import { GetLocAccDetails } from "./get-loc-acc-details.ts";

const MACHINE = "a0I000000000001EAA";
const DAIRY = "001000000000001AAA";

const { device } = await startDevice();

beforeAll(() => device.open());

// The steps build on one another: each update takes away one more way to find a place, so their
// order matters.
it("misses a machine, its customer, or any place for it", async () => {
  const isThere = (selectedIBId: string, accountId: string) =>
    ask(FindSelectedIBRecordInLocalDB, { selectedIBId, accountId });
  expect(await isThere(MACHINE, DAIRY)).toBe(true);
  expect(await isThere("a0I000000000999EAA", DAIRY)).toBe(false);
  expect(await isThere(MACHINE, "")).toBe(false);
  // From here on no place belongs to the customer, and only the machine's own place can make the
  // answer true.
  device.run(`UPDATE ZAVAZ__Site__c SET ZAVAZ__Account__c = '' WHERE ZAVAZ__Account__c = '${DAIRY}'`);
  expect(await isThere(MACHINE, DAIRY)).toBe(true); // its own place is there
  device.run(`UPDATE ZAVAZ__Installed_Product__c SET ZAVAZ__Site__c = '' WHERE Id = '${MACHINE}'`);
  expect(await isThere(MACHINE, DAIRY)).toBe(false);
});

it("names places and customers that are on the device", async () => {
  // The id "gone" has no record and is left out of the answer without an error. An empty list of
  // ids gives an empty list of names.
  const question = { locIds: ["a0S000000000001EAA", "gone"], sublocIds: [], accIds: [DAIRY] };
  expect(await ask(GetLocAccDetails, question)).toEqual({
    locations: [{ Id: "a0S000000000001EAA", Name: "Northfield Plant" }],
    sublocations: [],
    accounts: [{ Id: DAIRY, Name: "Northfield Dairy" }],
  });
});
