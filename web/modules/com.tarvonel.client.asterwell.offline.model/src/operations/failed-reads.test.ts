/*
 * Checks that one failed request doesn't change what the explorer's reads answer. All tests share
 * one org and one synced device, whose countdown decides which request fails. The first test
 * compares each read with its undisturbed answer, failing a later request in each round; the
 * second checks the template values of a newly created part.
 */
import { afterAll, expect, it } from "vitest";
import { ExplorerDevice } from "#modules/com.tarvonel.client.asterwell.sync/src/testing/explorer-device";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startOrg } from "#org/org";
import { CreateRecords } from "./create-records.ts";
import { GetAllParentIBs } from "./get-all-parent-ibs.ts";
import { GetPageData } from "./get-page-data.ts";
import { GetPageLayout } from "./get-page-layout.ts";
import { GetRecords } from "./get-records.ts";
import { SearchInstallBase } from "./search-install-base.ts";
import { FindTechnicalAttributeTemplateForIB } from "./technical-attributes.ts";

const MACHINE = "ZAVAZ__Installed_Product__c";
const [FILLER, SEAL] = ["a0I000000000001EAA", "a0I000000000003EAA"];
const WITH_TEMPLATE = "a0I000000000006EAA";
const SEARCH = { displayConfig: [], searchFilter: [], orderConfig: [], referenceFilter: [] };

const org = await startOrg();
const device = await ExplorerDevice.start(org);
await device.sync({ type: "initial", IBs: [FILLER, WITH_TEMPLATE] });
// Gives the machine whose attributes are read below a row to find: if the right answer were empty,
// a failure mistaken for no rows would go unnoticed.
device.run(`INSERT INTO ZAVAZ__SM_IB_Attributes_Template_Instance__c (Id, ZAVAZ__SM_Installed_Product_Id__c)
  VALUES ('measured', '${FILLER}')`);

afterAll(async () => {
  device.stop();
  await org.stop();
});

it.each<[string, () => PromiseLike<unknown>]>([
  ["a record", () => ask(GetPageData, { objectName: MACHINE, id: FILLER })],
  ["its page", () => ask(GetPageLayout, { objectName: MACHINE })],
  ["its attributes", () => ask(FindTechnicalAttributeTemplateForIB, { selectedIB: { id: FILLER } })],
  ["the way to it", () => ask(GetAllParentIBs, { record: { Id: SEAL } })],
  ["a search", () => ask(SearchInstallBase, SEARCH)],
  ["the tables that a search may use", () => device.service.getObjectName()],
  ["a lookup", () => ask(GetRecords, { objectName: MACHINE, fields: ["Id", "Name"] })],
  ["the columns of a lookup", () => device.service.getSObjectInfo("Product2")],
])("takes no single failed read for nothing being there: %s", async (_what, read) => {
  const whole = await read();
  // The countdown drops below zero once a request has failed. If it hasn't, the read ended before
  // reaching the failure, and all its requests have had their turn. A read with two requests fails
  // at 0 and 1 and ends the loop at 2.
  for (let before = 0; ; before++) {
    device.requestsBeforeFailure = before;
    expect(await read()).toEqual(whole);
    if (device.requestsBeforeFailure >= 0) break;
  }
  device.requestsBeforeFailure = Number.POSITIVE_INFINITY;
});

// CreateRecords stores a part even if its template can't be read, so success alone proves nothing.
// The status isn't in the request and shows that the template's values arrived.
it.each([0, 1])("gives a new part the values of its template, although read %i fails", async (before) => {
  const records = [{ Name: "Pump", ZAVAZ__Top_Level__c: WITH_TEMPLATE, ZAVAZ__Product__c: "01t000000000002AAA" }];
  device.requestsBeforeFailure = before;
  expect(await ask(CreateRecords, { objectName: MACHINE, records })).toMatchObject([{ ZAVAZ__Status__c: "Ordered" }]);
});
