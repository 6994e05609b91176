/*
 * Checks the message for the explorer against a test device with real tables: which machines it
 * lists, which customer it names, and what remains when data is hidden or unreadable. The tests
 * share one device and change its rows, so their order matters: later ones build on the machine,
 * place and order as earlier ones left them.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { machinesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils/machines";
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { launchMessage } from "./launch-message.ts";

const ORDER = "a0W000000000001EAA";
const MACHINE = "a0I000000000001EAA";
const PLACE = "a0S000000000002EAA";
const CUSTOMER = "001000000000001AAA";
const CLINIC = "001000000000002AAA";

const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});

const messageFor = async (Id: string) =>
  launchMessage(await Data.getRecord({ Id, convertPicklists: true }), { getProductsServicedSerials: machinesOf });

it("leads to the machines of a work order, its own first, each of them once", async () => {
  const seals = "a0I000000000003EAA";
  // Gives a line without a machine the order's own one, which then occurs twice but is expected
  // once. COALESCE finds both NULL and empty fields.
  device.run(`UPDATE ZAVAZ__Service_Order_Line__c SET ZAVAZ__Component__c = '${MACHINE}' WHERE Id IN
    (SELECT Id FROM ZAVAZ__Service_Order_Line__c WHERE ZAVAZ__Service_Order__c = '${ORDER}'
     AND COALESCE(ZAVAZ__Component__c, '') = '' LIMIT 1)`);
  expect(await messageFor(ORDER)).toEqual({
    action: "VIEW",
    recordIds: [MACHINE, seals],
    object: "ZAVAZ__Service_Order__c",
    sourceRecordName: "WO-00001",
    accountId: CUSTOMER,
    recordID: ORDER,
  });
});

it("leads to the machine of a work order also where the technician may not see lines", async () => {
  const describes = "SFObjectDescribe SET object_name";
  // Renaming the description hides the table from the metadata once that is read again. The rows
  // themselves stay.
  device.run(`UPDATE ${describes} = 'hidden' WHERE object_name = 'ZAVAZ__Service_Order_Line__c'`);
  await device.readMetadata();
  expect(await messageFor(ORDER)).toMatchObject({ recordIds: [MACHINE], sourceRecordName: "WO-00001" });
  // Undone because the following tests use the same device, and read again for the same reason as
  // above.
  device.run(`UPDATE ${describes} = 'ZAVAZ__Service_Order_Line__c' WHERE object_name = 'hidden'`);
  await device.readMetadata();
});

describe("finds the customer", () => {
  const set = (table: string, id: string, field: string, value: string) =>
    device.run(`UPDATE ZAVAZ__${table}__c SET ZAVAZ__${field}__c = '${value}' WHERE Id = '${id}'`);

  it("of a place", async () => {
    expect(await messageFor(PLACE)).toMatchObject({ recordIds: [PLACE], accountId: CUSTOMER });
  });

  it("of a machine, or else of the place where it is, whatever its work order says", async () => {
    // From here the place belongs to another customer than the machine, so the result tells which
    // of the two was used.
    set("Site", PLACE, "Account", CLINIC);
    expect(await messageFor(MACHINE)).toMatchObject({ accountId: CUSTOMER });
    set("Installed_Product", MACHINE, "Company", "");
    expect(await messageFor(MACHINE)).toMatchObject({ accountId: CLINIC });
    expect(await messageFor(ORDER)).toMatchObject({ accountId: CLINIC });
    set("Installed_Product", MACHINE, "Site", "");
    // With neither customer nor place on its machine, the order gets null. Its own place isn't
    // tried, though the next test shows that it would lead to the clinic.
    expect(await messageFor(ORDER)).toMatchObject({ accountId: null });
  });

  it("of the order's own place, where it is about no machine", async () => {
    // Without a machine, `accountOf` turns to the order's own place, whose customer is still the
    // clinic from the test before.
    set("Service_Order", ORDER, "Component", "");
    expect(await messageFor(ORDER)).toMatchObject({ accountId: CLINIC });
  });
});

it("is there also when the lines can't be read", async () => {
  // `launchMessage` treats machines that can't be read as none, so the order's own id takes their
  // place in `recordIds`.
  device.refused = "ZAVAZ__Service_Order_Line__c";
  expect(await messageFor(ORDER)).toMatchObject({ recordIds: [ORDER], recordID: ORDER });
});
