/*
 * Runs searches, downloads and lookups against one org that is started once for all tests here.
 * The device speaks the sync protocol, while the technician calls the REST paths directly. What a
 * test stores stays in the org for those after it, so counts over a whole object depend on what
 * ran before.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { type Entry, entryOf, textOf } from "#org/service/envelope";
import { type Device, takeDevice } from "#org/testing/device";
import { signIn, type Visitor } from "#org/testing/visitor";

const SERVICE = "/services/apexrest/ZAVAZ/klor/rest";
/**
 * The number inside an 18-character id, without the prefix of three characters and the suffix of
 * three: "a0W000000000091EAA" gives 91.
 */
const last = (id: unknown) => Number(String(id).slice(3, 15));

let org: Org;
let device: Device;
let technician: Visitor;
beforeAll(async () => {
  org = await startOrg();
  device = await takeDevice(org);
  technician = await signIn(org);
});
afterAll(() => org.stop());

/**
 * Sends the settings as key and value pairs, the form in which sync events take their input. The
 * parameter names become the keys, so renaming one changes the request.
 */
function search(ObjectId: string, KeyWord: string, SEARCH_OPERATOR = "Contains") {
  const asked = { SearchProcessId: "a2P000000000101EAA", ObjectId, SEARCH_OPERATOR, KeyWord, RecordLimit: 25 };
  return device.sync(
    "DPX_SEARCH",
    Object.entries(asked).map(([key, value]) => ({ key, value })),
  );
}

it("searches as it is configured, also by names of other records", async () => {
  const orders = (await search("a2P000000000111EAA", "harbour")).valueMap!;
  expect(orders.map(({ value }) => last(value))).not.toContain(11); // canceled
  const found = orders.find(({ value }) => value === "a0W000000000091EAA")!;
  // Compares the whole list, so the order of the columns counts too. Each column has its text and
  // a nested value: a record's id for the name, the company and its phone, "NotApplicable" for the
  // rest. An empty phone still comes with the id.
  expect(found.valueMap).toEqual([
    { key: "Name", value: "WO-00091", valueMap: [{ value: "a0W000000000091EAA" }] },
    { key: "ZAVAZ__Company__c", value: "Harbour Clinic", valueMap: [{ value: "001000000000002AAA" }] },
    { key: "ZAVAZ__Order_Status__c", value: "Closed", valueMap: [{ value: "NotApplicable" }] },
    { key: "ZAVAZ__Priority__c", value: "Low", valueMap: [{ value: "NotApplicable" }] },
    { key: "Phone", value: "", valueMap: [{ value: "001000000000002AAA" }] },
    {
      key: "CreatedDate",
      value: expect.stringMatching(/^[-\d]{10} [:\d]{8}$/),
      valueMap: [{ value: "NotApplicable" }],
    },
  ]);
  expect((await search("a2P000000000111EAA", "WO-0009", "Starts With")).valueMap).toHaveLength(3);
  // The percent sign, underscore, quote and backslash all have a meaning in a query. An empty
  // list, rather than an error or every order, shows that they are taken literally.
  expect((await search("a2P000000000111EAA", "100%_'\\")).valueMap).toEqual([]);
});

it("fetches a work order with its lines and what covers it", async () => {
  const order = {
    key: "Object_Name",
    value: "ZAVAZ__Service_Order__c",
    valueMap: [{ key: "Id", value: "a0W000000000008EAA" }],
  };
  // The lines are asked for by the id of their order, together with the field through which they
  // refer to it.
  const lines: Entry = {
    key: "Object_Name",
    value: "ZAVAZ__Service_Order_Line__c",
    valueMap: [...order.valueMap, { key: "Parent_Reference_Field", value: "ZAVAZ__Service_Order__c" }],
  };
  const { valueMap } = await device.sync("DATA_ON_DEMAND", [order, lines]);
  // The record comes as JSON text inside the entry, so it has to be parsed before it can be
  // compared.
  expect(JSON.parse(textOf(valueMap![0]!.valueMap, "Parent_Record")!)).toMatchObject({ Name: "WO-00008" });
  expect(entryOf(valueMap![0]!.valueMap, "PRICING_DATA")!.valueMap!.map(({ key }) => key)).toContain(
    "ZAVAZ__Warranty__c",
  );
  expect(valueMap![1]!.valueMap).toHaveLength(1);
});

it("looks records up with the filters that a client sends", async () => {
  // Members of "more" replace the defaults as a whole, so a LookupDef given there also drops the
  // default limit and "detail". Members of "detail" are merged into the default one.
  const lookup = (more: object, detail: object = {}) =>
    technician.post<{ records: Record<string, string>[] }>(`${SERVICE}/DPXDeliveryServiceIntf/getLookupData/9.0/`, {
      lookupRequest: {
        KeyWord: "",
        Operator: "contains",
        LookupDef: { objectName: "Contact", lookupDefDetail: { numberOfRecs: "10", ...detail }, advFilters: [] },
        ...more,
      },
    });
  const account = { apiName: "AccountId", dataType: "REFERENCE" };
  const context = { ContextValue: "001000000000001AAA", ContextMatchField: "AccountId" };
  // The keyword occurs in no contact's name here, but in that of their account, and in other
  // capitals. So this covers both the search through a reference and that case is ignored.
  const { body } = await lookup(
    { ...context, KeyWord: "DAIRY" },
    { displayFields: [account], searchFields: [account] },
  );
  expect(body.records.map(({ Name }) => Name)).toEqual(["Anna Brandt", "Ben Carlsen", "Clara Dietz"]);
  expect(body.records[0]).toMatchObject({ AccountId: context.ContextValue, AccountId__r: "Northfield Dairy" });

  const inVan = { filterObject: "ZAVAZ__Product_Stock__c", lookupField: "ZAVAZ__Product__c" };
  // Finds products through the stock records that refer to them: the filter becomes a subquery on
  // ZAVAZ__Product_Stock__c, which keeps the products with a quantity above 0 at this location.
  const parts = await lookup({
    LookupDef: {
      objectName: "Product2",
      lookupDefDetail: {},
      advFilters: [{ ...inVan, filterCriteria: "ZAVAZ__Location__c='a0S000000000007EAA' AND ZAVAZ__Quantity2__c > 0" }],
    },
  });
  expect(parts.body.records.map(({ Name }) => Name)).toEqual(["Seal Kit SK-1", "Valve V-10"]);
});

it("takes positions once", async () => {
  const time = { key: "ZAVAZ__Time_Recorded__c", value: "2026-01-05 10:00:00" };
  const report = [{ key: "Record", valueMap: [{ key: "ZAVAZ__Latitude__c", value: "54.32" }, time] }];
  // The same report goes out twice, as when a device repeats a request whose answer got lost. The
  // query below counts all logs in the org, so no earlier test may store a position.
  await device.sync("LOCATION_HISTORY", report);
  await device.sync("LOCATION_HISTORY", report);
  const logs = await technician.get("/services/data/v35.0/query?q=SELECT+Id+FROM+ZAVAZ__User_GPS_Log__c");
  expect(logs.body).toMatchObject({ totalSize: 1 });
});

it("names files, prices and checklists of what the device holds", async () => {
  const { valueMap: lists = [] } = await device.sync("ADV_DOWNLOAD_CRITERIA");
  const files = lists.flatMap(({ key, values = [] }) => (key === "Attachment" ? values : []));
  expect(files.map(last)).toEqual([1, 2, 3, 4, 5]);
  // The passes are asked for at the same time, so none can rely on the answer to another.
  // Promise.all still returns them in the order 0, 1, 2.
  const passes = [0, 1, 2].map(async (pass) => {
    const work = { key: "LABOR", values: ["Repair"] };
    const { valueMap } = await device.sync("PRICE_CALC_DATA", [{ key: "LAST_INDEX", value: pass }, work]);
    // The first two entries aren't compared. The others lose their prefix and suffix, so
    // "ZAVAZ__Service_Order__c" becomes "Service_Order".
    return valueMap![0]!.valueMap!.slice(2).map(({ key }) => key!.replace(/^ZAVAZ__|__c$/g, ""));
  });
  expect(await Promise.all(passes)).toEqual([
    ["Entitlement_History", "Warranty", "Service_Order"],
    ["Service_Contract", "Service_Contract_Services", "Parts_Discount", "PricebookEntry"],
    ["Service_Pricebook_Entry"],
  ]);
  const checklists = await device.sync("SYNC_CHECKLIST_DATA");
  expect(JSON.parse(textOf(checklists.valueMap, "ZAVAZ__Checklist__c")!)).toHaveLength(3);
});

it("names the warranties of single products that the technician's orders service", async () => {
  const create = async (object: string, values: object) => {
    const answer = await technician.post<{ id: string }>(`/services/data/v35.0/sobjects/ZAVAZ__${object}__c`, values);
    return answer.body.id;
  };
  // Only the order line below leads to this warranty, which itself names no product or order.
  const warranty = await create("Warranty", { Name: "Pump" });
  const line = { ZAVAZ__Service_Order__c: "a0W000000000006EAA", ZAVAZ__Product_Warranty__c: warranty };
  await create("Service_Order_Line", line);
  // Pass 0 is the one whose answer has the warranties, as the test above shows.
  const { valueMap } = await device.sync("PRICE_CALC_DATA", [{ key: "LAST_INDEX", value: 0 }]);
  expect(textOf(valueMap![0]!.valueMap, "ZAVAZ__Warranty__c")).toContain(warranty);
});
