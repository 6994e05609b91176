/*
 * Runs the engine and the module's commands against a test org and a technician's device, which
 * are started once and shared by the tests. Many tests rewrite configuration rows with SQL, call
 * engine.run() so that the metamodel is built anew, and then ask through find or questionFor.
 * Changes to the device's tables mostly stay in place, so the order of the tests matters: the row
 * "criterion 1", for example, is inserted by one test and hidden by the next. afterEach restores
 * no more than the connection and the refusal of statements.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { type Manifest, Module } from "#lib/core";
import { DatetimeUtil } from "#lib/datetimeutils";
import { Deferred, KLOR, packageFields } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  SearchQuestion,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import type { SearchedObject } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils";
import { Utils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/search-utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { numberFormat } from "#toolkit/fields/number-format";
import manifest from "../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl, type DPXSearchDetailFieldMetaModel } from "./engine.ts";
import "./module.ts";
import { readable } from "./screens/values.ts";

const ORDER = "a0W000000000091EAA";

let org: Org;
let technician: Technician;
let engine: DeliveryEngineImpl;

beforeAll(async () => {
  org = await startOrg();
  technician = await Technician.start(org);
  new Module(KLOR.getClient(), manifest as Manifest).resolveDefinitions();
  engine = new DeliveryEngineImpl();
  await engine.initAsync({ handler: () => {} });
  await engine.run();
});
afterEach(() => {
  // Done after the test, whatever its outcome, so that a failed expectation can't leave the next
  // test offline or with refused statements.
  technician.device.refused = undefined;
  technician.device.isConnected = true;
});
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

/**
 * Builds a request from the metamodel as it is now, so it has to be called after engine.run() for
 * a changed configuration to show. A wrong search name or label throws at once. The fields of more
 * come last and can override the limit of 25, even with undefined, which asks without a limit.
 */
function questionFor(search: string, label: string, more: Partial<SearchQuestion> = {}): SearchQuestion {
  const { processObjectId, processId, searchDetails } = engine.getMetaModel().find(({ name }) => name === search)!;
  const searchDetail = searchDetails.find(({ targetObjectLabel }) => targetObjectLabel === label)!;
  const { detailObjectId: ObjectId } = searchDetail;
  return { ProcessId: processObjectId, ProcessName: processId, ObjectId, searchDetail, RecordLimit: 25, ...more };
}

/**
 * The label defaults to the name of the search, because "Customers" and "Work Orders" each contain
 * an object labelled like themselves.
 */
function find(more: Partial<SearchQuestion>, search = "Work Orders", label = search): PromiseLike<SearchResultSet> {
  return request(engine, "DPXSEARCHDELIVERY.GET_SEARCH_RESULTS", questionFor(search, label, more));
}

const valuesOf = ({ MapStringMap }: SearchResultSet, key: string) =>
  MapStringMap.map(({ valueMap }) => valueMap.find((value) => value.key === key)?.value);

it("knows the searches, what they look through and what they show", () => {
  const searches = engine.getMetaModel();
  expect(
    searches.map(({ name, searchDetails }) => [name, searchDetails.map((each) => each.targetObjectLabel)]),
  ).toEqual([
    ["Customers", ["Customers"]],
    ["Work Orders", ["Work Orders", "Installed Products"]],
  ]);
  const fields = searches[1]!.searchDetails[0]!.fields;
  // A field reached through a lookup is keyed by relation and field, here ZAVAZ__Company__r-Phone,
  // so it can't be taken for a Phone field of the order itself.
  expect(fields.map((field) => field.getFullFieldName())).toEqual([
    "Name",
    "ZAVAZ__Company__c",
    "ZAVAZ__Order_Status__c",
    "ZAVAZ__Priority__c",
    "ZAVAZ__Company__r-Phone",
    "CreatedDate",
  ]);
  expect(fields[0]!.fieldLabel).toBeTruthy();
});

it("tells the operations of others what a search is made of, and keeps what they change of it to them", async () => {
  const utils = new Utils();
  const { ObjectId } = questionFor("Customers", "Customers");
  const ask = () =>
    new Promise<SearchedObject>((answer) => utils.getSearchDefinitionFor({ ObjectId }, answer as never));
  const { fields } = await ask();
  // Empties the array that was handed out. If the answers shared it with a copy kept inside, the
  // second one would be empty too.
  fields.length = 0;
  expect((await ask()).fields).not.toEqual([]);
  // No such table exists, and the failure has to come back as false through the callback; without
  // that call, this promise would never settle.
  expect(await new Promise((answer) => utils.executeQuery("SELECT * FROM Nowhere", answer))).toBe(false);
});

it("finds records on the device, as many as are wanted, and counts all", async () => {
  const orders = await find({ KeyWord: "WO-000" });
  expect([orders.MapStringMap.length, orders.totalCount]).toEqual([25, 30]);
  expect((await find({ KeyWord: "WO-000", RecordLimit: undefined })).MapStringMap).toHaveLength(30);
  const names = valuesOf(orders, "Name");
  expect(names).toEqual([...names].sort());
  // The record's Id comes first, then the fields as configured, then the conflict flag. For a
  // reference, value is the name to show and value1 the id of the record it leads to.
  expect(orders.MapStringMap[0]!.valueMap).toEqual([
    { key: "Id", value: "a0W000000000001EAA" },
    { key: "Name", type: "STRING", value: "WO-00001", value1: "a0W000000000001EAA" },
    { key: "ZAVAZ__Company__c", type: "REFERENCE", value: "Northfield Dairy", value1: "001000000000001AAA" },
    expect.objectContaining({ key: "ZAVAZ__Order_Status__c" }),
    expect.objectContaining({ key: "ZAVAZ__Priority__c" }),
    expect.objectContaining({ key: "ZAVAZ__Company__r-Phone", value1: "001000000000001AAA" }),
    expect.objectContaining({ key: "CreatedDate", type: "DATETIME" }),
    { key: "isRecordInConflict", value: false },
  ]);
  expect((await find({ KeyWord: "dairy" })).totalCount).toBeGreaterThan(0);
  expect((await find({ KeyWord: "WO-000" }, "Work Orders", "Installed Products")).totalCount).toBe(0);
});

it("sorts numbers by what they are worth, and tells by which field it sorts", async () => {
  const { device } = technician;
  expect((await find({})).order).toEqual({ property: "Name", direction: "ASC" });
  // the office has since changed the capitals in the field's name
  device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c
    SET ZAVAZ__Field_Name__c = 'numberofEmployees', ZAVAZ__Display_Type__c = 'INTEGER', ZAVAZ__Sort_Order__c = 'Descending'
    WHERE ZAVAZ__Search_Object_Field_Type__c = 'OrderBy' AND ZAVAZ__Object_Name2__c = 'Account'`);
  await engine.run();
  // Sorted downwards as text, these would come as 9, 100, 10; by worth they come as 100, 10, 9.
  for (const [at, NumberOfEmployees] of ["9", "10", "100"].entries()) {
    device.run(
      insertInto<string>("Account", { Id: `001-of-${at}`, Name: `Works of ${NumberOfEmployees}`, NumberOfEmployees }),
    );
  }
  const customers = await find({ KeyWord: "Works of" }, "Customers");
  expect(valuesOf(customers, "Name")).toEqual(["Works of 100", "Works of 10", "Works of 9"]);
  expect(customers.order).toEqual({ property: "NumberOfEmployees", direction: "DESC" });

  const order = { property: "Name", direction: "DESC" } as const; // of many, the technician wants the last
  // By name downwards, "Works of 9" leads the three, so a limit of 1 must be applied after
  // sorting; totalCount remains 3.
  const last = await find({ KeyWord: "Works of", RecordLimit: 1, order }, "Customers");
  expect([valuesOf(last, "Name"), last.totalCount, last.order]).toEqual([["Works of 9"], 3, order]);

  // The other two were inserted without a Phone. If '' and NULL were sorted apart, "Works of 10"
  // would move to one end; as equals, the three keep the configured order by number of employees.
  device.run("UPDATE Account SET Phone = '' WHERE Id = '001-of-1'"); // what is empty has two forms, but one place
  const byPhone = await find({ KeyWord: "Works of", order: { property: "Phone", direction: "ASC" } }, "Customers");
  expect(valuesOf(byPhone, "Name")).toEqual(["Works of 100", "Works of 10", "Works of 9"]);

  device.run(insertInto("Account", { Id: "001-first", Name: "Ärztehaus" }));
  // By code points Ä comes after Z; to be first among the customers, the name has to be sorted
  // like one with A.
  const first = await find({ RecordLimit: 1, order: { property: "Name", direction: "ASC" } }, "Customers");
  expect(valuesOf(first, "Name")).toEqual(["Ärztehaus"]);
});

it("names records that are not on the device, and tells which are in conflict", async () => {
  const { device } = technician;
  // The order now points to a company that is not on the device; its name comes from the
  // SFRecordName row inserted next.
  device.run(`UPDATE ZAVAZ__Service_Order__c SET ZAVAZ__Company__c = '001-elsewhere' WHERE Name = 'WO-00002'`);
  device.run(insertInto("SFRecordName", { Id: "001-elsewhere", Name: "Middle Farm" }));
  device.run(insertInto("ClientSyncConflict", { Id: "a0W000000000002EAA", error_type: "conflict" }));
  const { MapStringMap } = await find({ KeyWord: "middle farm", Operator: "Exact Match" });
  expect(MapStringMap[0]!.valueMap).toContainEqual(expect.objectContaining({ key: "Name", value: "WO-00002" }));
  expect(MapStringMap[0]!.valueMap).toContainEqual({
    key: "ZAVAZ__Company__c",
    type: "REFERENCE",
    value: "Middle Farm",
  });
  expect(MapStringMap[0]!.valueMap).toContainEqual({ key: "isRecordInConflict", value: true });
  // The property holds ids, but the order has to follow the names shown. The limit of 100 takes in
  // more than the default 25, and orders without a company are left out of the comparison.
  const order = { property: "ZAVAZ__Company__c", direction: "ASC" } as const;
  const customers = valuesOf(await find({ order, RecordLimit: 100 }), order.property).filter(Boolean);
  expect(customers).toEqual([...customers].sort());
});

it("shows a machine's own name beside the name of the one that it is part of", async () => {
  // the office has since changed the capitals in the field's name
  technician.device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c SET ZAVAZ__Lookup_Field_API_Name__c = 'ZAVAZ__PARENT__r',
    ZAVAZ__Field_Name__c = 'Name', ZAVAZ__Object_Name2__c = 'ZAVAZ__Installed_Product__c', ZAVAZ__Display_Type__c = 'STRING'
    WHERE Id = 'a2F000000000024EAA'`);
  await engine.run();
  const found = await find({ KeyWord: "Seal Kit" }, "Work Orders", "Installed Products");
  const { fields } = questionFor("Work Orders", "Installed Products").searchDetail;
  // Both fields are called Name. The parent's is keyed with its relation, so the two values stay
  // apart; under a shared key, both columns would show the same name.
  const shown = fields.map((field) => valuesOf(found, (field as DPXSearchDetailFieldMetaModel).getFullFieldName()));
  expect(shown).toEqual([["Seal Kit"], ["Dosing Pump No. 2001"]]);
});

it("finds what holds a keyword and nothing else", async () => {
  const names = [
    ...["O'Neill", 'The "Old" Mill', "50% Off", "500 Off", "a_b", "acb", "back\\slash", "[abc]*?"],
    ...[
      "Müller",
      "Mu\u0308ller",
      "MÜLLER & Söhne",
      "Muller",
      "Straße",
      "Schlossstrasse",
      "👩‍🔧 Repairs",
      "🔧",
      "שלום בע״מ",
      "مصنع الألبان",
    ],
    "'; DROP TABLE Account; --",
  ];
  const { device } = technician;
  for (const [at, Name] of names.entries()) device.run(insertInto<string>("Account", { Id: `001-${at}`, Name }));
  // Keywords are taken literally: as a LIKE pattern, "50%" would also find "500 Off", and "A_B"
  // also "acb". Case is ignored, ß equals ss, and Arabic digits count like 0 to 9. Contains finds
  // "Muller" for "müll", while Exact Match keeps it apart from "Müller", though it accepts both
  // ways of encoding the ü.
  const cases: [SearchQuestion["Operator"], string, string[]][] = [
    ["Contains", "o'n", ["O'Neill"]],
    ["Contains", '"old"', ['The "Old" Mill']],
    ["Starts With", "50%", ["50% Off"]],
    ["Starts With", "٥٠٠", ["500 Off"]],
    ["Contains", "A_B", ["a_b"]],
    ["Contains", "\\", ["back\\slash"]],
    ["Ends With", "]*?", ["[abc]*?"]],
    ["Contains", "müll", ["Müller", "Mu\u0308ller", "MÜLLER & Söhne", "Muller"]],
    ["Exact Match", "MU\u0308LLER", ["Müller", "Mu\u0308ller"]],
    ["Contains", "STRAß", ["Straße", "Schlossstrasse"]],
    ["Ends With", "schloßstrasse", ["Schlossstrasse"]],
    ["Starts With", "strasse", ["Straße"]],
    ["Contains", "👩‍🔧", ["👩‍🔧 Repairs"]],
    ["Starts With", "שלום", ["שלום בע״מ"]],
    ["Ends With", "الألبان", ["مصنع الألبان"]],
    ["Contains", "' OR 1=1 --", []],
    ["Exact Match", "'; drop table account; --", ["'; DROP TABLE Account; --"]],
  ];
  for (const [Operator, KeyWord, expected] of cases) {
    const found = valuesOf(await find({ KeyWord, Operator }, "Customers"), "Name");
    expect(found.sort(), `${Operator} ${KeyWord}`).toEqual(expected.sort());
  }
});

it("finds numbers by their digits", async () => {
  const { device } = technician;
  // Points the customers' search field at another column and rebuilds the metamodel. The last call
  // sets it back to Name for the tests that follow.
  const lookIn = (field: string, type: string) => {
    device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c SET ZAVAZ__Field_Name__c = '${field}', ZAVAZ__Display_Type__c = '${type}'
      WHERE ZAVAZ__Search_Object_Field_Type__c = 'Search' AND ZAVAZ__Object_Name2__c = 'Account'`);
    return engine.run();
  };
  await lookIn("AnnualRevenue", "CURRENCY");
  // Leaves the three customers below as the only ones with a revenue, so that the expected lists
  // are complete.
  device.run("UPDATE Account SET AnnualRevenue = NULL");
  for (const AnnualRevenue of [25, 30, 2.5]) {
    device.run(
      insertInto<string>("Account", { Id: `001-${AnnualRevenue}`, Name: `Earns ${AnnualRevenue}`, AnnualRevenue }),
    );
  }
  const earning = async (Operator: SearchQuestion["Operator"], KeyWord: string) =>
    valuesOf(await find({ Operator, KeyWord }, "Customers"), "Name").sort();
  // If whole numbers were compared as "25.0", this would find 25 as well as 30.
  expect(await earning("Contains", "0")).toEqual(["Earns 30"]);
  expect(await earning("Ends With", "5")).toEqual(["Earns 2.5", "Earns 25"]);
  expect(await earning("Exact Match", "25.0")).toEqual(["Earns 25"]);
  // The decimal sign in force applies to the keyword, so "2,5" has to find the stored 2.5. It is
  // shared state, hence the reset below.
  numberFormat.decimal = ",";
  expect(await earning("Contains", "2,5")).toEqual(["Earns 2.5"]);
  numberFormat.decimal = ".";
  await lookIn("Name", "STRING");
});

it("finds choices also by what the technician calls them", async () => {
  technician.device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c
    SET ZAVAZ__Field_Name__c = 'ZAVAZ__Order_Type__c', ZAVAZ__Display_Type__c = 'PICKLIST' WHERE Id = 'a2F000000000002EAA'`);
  await engine.run();
  const count = async (KeyWord: string, Operator?: SearchQuestion["Operator"]) =>
    (await find({ KeyWord, Operator })).totalCount;
  const repairs = await count("repair", "Exact Match"); // as the records keep it
  expect(repairs).toBeGreaterThan(0);
  // "air wo" runs across the two words of the label and can't occur in the stored "repair", so
  // this match comes from the label.
  expect([await count("repair WORK", "Exact Match"), await count("air wo")]).toEqual([repairs, repairs]);

  const machines = "ZAVAZ__Installed_Product__c";
  technician.device.run(`UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '"label":"Cooling"',
    '"label":"Chilling"') WHERE object_name = '${machines}'`);
  technician.device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c SET ZAVAZ__Field_Name__c = 'ZAVAZ__Options__c',
    ZAVAZ__Display_Type__c = 'MULTIPICKLIST' WHERE Id = 'a2F000000000022EAA'`);
  // The stored text has Cooling, whose label is now Chilling: "heating;chill" fits
  // "Heating;Chilling", the labels joined in the stored order.
  technician.device.run(`UPDATE ${machines} SET ZAVAZ__Options__c = 'Heating;Cooling' WHERE Name = 'Seal Kit'`);
  await engine.run();
  expect(valuesOf(await find({ KeyWord: "heating;chill" }, "Work Orders", "Installed Products"), "Name")).toContain(
    "Seal Kit",
  );
});

it("sorts choices by what the technician calls them", async () => {
  technician.device.run(`UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '"label":"High"',
    '"label":"Urgent"') WHERE object_name = 'ZAVAZ__Service_Order__c'`);
  await engine.run();
  const order = { property: "ZAVAZ__Priority__c", direction: "DESC" } as const;
  // Sorted downwards as "Urgent", the priority comes first, yet the answer still carries the
  // stored value "High".
  expect(valuesOf(await find({ order, RecordLimit: 1 }), order.property)).toEqual(["High"]);
});

it("tells of an appointment that takes whole days no time, which could be the evening before", async () => {
  const insert = (table: string, id: string, fields: Parameters<typeof packageFields>[0]) =>
    technician.device.run(insertInto<string>(`ZAVAZ__Tarvonel_${table}__c`, { Id: id, ...packageFields(fields) }));
  // Three rows make a search: the search itself, its object, linked by Module__c, and a result
  // field, linked to the object by Expression_Rule__c.
  insert("Processes", "events", { Rule_Type__c: "SRCH_NAMED_SEARCH", ProcessID__c: "SRCH_EVENTS", Name__c: "Events" });
  insert("Processes", "event", { Module__c: "events", Name__c: "Events", Target_Object_Name__c: "Event" });
  insert("Config_Data", "start", {
    Expression_Rule__c: "event",
    Object_Name2__c: "Event",
    Search_Object_Field_Type__c: "Result",
    Field_Name__c: "StartDateTime",
    Display_Type__c: "DATETIME",
  });
  await engine.run();
  const starts = valuesOf(await find({}, "Events"), "StartDateTime") as string[];
  const days = starts.filter((start) => !start.includes(" "));
  expect([days.length, starts.length > 1]).toEqual([1, true]);
  const [field] = questionFor("Events", "Events").searchDetail!.fields as DPXSearchDetailFieldMetaModel[];
  const format = DatetimeUtil.getDefaultDateFormat();
  // At ten characters, readable takes the value for a day and formats it without converting the
  // time zone, which could shift it to the day before.
  expect(readable(field!, days[0]!)).toBe(DatetimeUtil.getFormattedDatetime(days[0]!, format));
  // A later test lists the searched objects, so the search and its object have to go again.
  technician.device.run("DELETE FROM ZAVAZ__Tarvonel_Processes__c WHERE Id IN ('events', 'event')");
  await engine.run();
});

it("finds more on the server, brings it to the device, and tells a failure from nothing", async () => {
  const orders = questionFor("Work Orders", "Work Orders", { KeyWord: "WO-0009" });
  const { MapStringMap } = (await request(engine, "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS", orders)) as SearchResultSet;
  expect(MapStringMap.map(({ Id }) => Id)).toContain(ORDER);
  const keys = orders.searchDetail.fields.map((field) => (field as DPXSearchDetailFieldMetaModel).getFullFieldName());
  expect(MapStringMap[0]!.valueMap.map(({ key }) => key)).toEqual(["Id", ...keys, "online"]);

  const question = questionFor("Customers", "Customers", { KeyWord: "nobody is called so" });
  // An empty object stands for no results and undefined for a failure; Finder relies on this
  // difference to name the objects that failed.
  expect(await request(engine, "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS", question)).toEqual({});
  technician.device.isConnected = false;
  expect(await request(engine, "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS", question)).toBeUndefined();
  const data = { recordId: ORDER, objectName: "ZAVAZ__Service_Order__c" };
  const download = () =>
    request(engine, "DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", { data, dodDefer: new Deferred() });
  await expect(download()).rejects.toMatchObject({ isSuccess: false });

  technician.device.isConnected = true;
  expect(await download()).toMatchObject({ isSuccess: true });
  expect(technician.device.read(`SELECT Id FROM ZAVAZ__Service_Order__c WHERE Id = '${ORDER}'`)).toHaveLength(1);
});

it.each(["busy", "forbidden", "cut", "answer lost", "foreign network"] as const)(
  "doesn't take a server that fails for one that has nothing: %s",
  async (kind) => {
    org.switches.mishaps.push({ kind, on: "DPX_SEARCH", times: 1 });
    const question = questionFor("Customers", "Customers");
    expect(await request(engine, "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS", question)).toBeUndefined();
  },
);

it("knows owners also where queues own records, too", async () => {
  technician.device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c SET ZAVAZ__Field_Name__c = 'OwnerId',
    ZAVAZ__Object_Name__c = 'Group', ZAVAZ__Display_Type__c = 'REFERENCE' WHERE Id = 'a2F000000000006EAA'`);
  await engine.run();
  expect(valuesOf(await find({ KeyWord: "WO-00001" }), "OwnerId")).toEqual(["Erik Lund"]);
});

// The numbers refer to ZAVAZ__Sequence__c. In the first case, 1 limits the orders to names that
// start with WO-0000, NOT 2 lets in WO-00001, and 3 lets in WO-00002. Empty logic joins the
// criteria with AND, which leaves WO-00002. The others are refused: brackets that close before
// they open, a number that no row has, and words or signs besides numbers, AND, OR, NOT and
// brackets.
it.each([
  ["1 AND (NOT 2 OR 3)", ["WO-00001", "WO-00002"]],
  ["", ["WO-00002"]],
  ["1) OR (1", undefined],
  ["1 OR 4", undefined],
  ["1 OR 1=1", undefined],
  ["1 UNION SELECT 1", undefined],
])("joins its criteria as the configuration says, or finds nothing: %s", async (logic, expected) => {
  const { device } = technician;
  const [processes, fields] = ["ZAVAZ__Tarvonel_Processes__c", "ZAVAZ__Tarvonel_Config_Data__c"] as const;
  device.run(`UPDATE ${processes} SET ZAVAZ__Parent_Object_Criteria__c = '${logic}' WHERE Id = 'a2P000000000111EAA'`);
  // Clears the criteria of the configuration and of the previous case, whose ids are used again.
  // Rows with an empty or NULL operator don't meet the condition and stay.
  device.run(`DELETE FROM ${fields} WHERE ZAVAZ__Operator__c <> ''`);
  const criterion = (id: number, number: number, operator: string, operand: string) => ({
    Id: `criterion ${id}`,
    ZAVAZ__Expression_Rule__c: "a2P000000000111EAA",
    ZAVAZ__Sequence__c: number,
    ZAVAZ__Field_Name__c: "Name",
    ZAVAZ__Object_Name2__c: "ZAVAZ__Service_Order__c",
    ZAVAZ__Display_Type__c: "STRING",
    ZAVAZ__Operator__c: operator,
    ZAVAZ__Operand__c: operand,
  });
  const rows = [
    criterion(1, 1, "starts", "WO-0000"),
    criterion(2, 2, "ne", "WO-00001"),
    criterion(3, 3, "contains", "2"),
    criterion(4, 3, "starts", "WO"), // offices give two the same number, too
  ];
  for (const row of rows) device.run(insertInto<string>(fields, row));
  // The criteria take effect without engine.run(), so searching reads them from the device and not
  // from the metamodel.
  const found = await find({});
  expect(expected ? valuesOf(found, "Name") : found.error).toEqual(
    expected ?? "This search can't be used until the office changes it: Work Orders",
  );
  // Even a refused search names its object, which mergeResults needs to match the server's answer
  // to it.
  expect(found.stringMap).toEqual([{ key: "SEARCH_OBJECT_ID", value: "a2P000000000111EAA" }]);
});

it("leaves out what the technician may not see, and a whole object whose condition can't be checked", async () => {
  const { device } = technician;
  const fields = "ZAVAZ__Tarvonel_Config_Data__c";
  const hide = (id: string) => device.run(`UPDATE ${fields} SET ZAVAZ__Field_Name__c = 'Secret__c' WHERE Id = '${id}'`);
  hide("a2F000000000005EAA");
  await engine.run();
  expect(questionFor("Work Orders", "Work Orders").searchDetail.fields).toHaveLength(5);
  // This row comes from the test before. With the condition out of sight, the object is dropped,
  // because searching without it could show orders that it was to keep out.
  hide("criterion 1");
  await engine.run();
  const labels = engine
    .getMetaModel()
    .flatMap(({ searchDetails }) => searchDetails.map((each) => each.targetObjectLabel));
  expect(labels).toEqual(["Customers", "Installed Products"]);
});

it("shows the names of records where the technician may see nothing else that is to be shown", async () => {
  technician.device.run(`UPDATE ZAVAZ__Tarvonel_Config_Data__c SET ZAVAZ__Field_Name__c = 'Secret__c'
    WHERE ZAVAZ__Search_Object_Field_Type__c = 'Result' AND ZAVAZ__Object_Name2__c = 'Account'`);
  await engine.run();
  const dairies = await find({ KeyWord: "northfield" }, "Customers");
  // With the configured result fields hidden, the first field of the model is one that gives the
  // record's name.
  const [shown] = questionFor("Customers", "Customers").searchDetail.fields;
  expect(valuesOf(dairies, (shown as DPXSearchDetailFieldMetaModel).getFullFieldName())).toEqual(["Northfield Dairy"]);
});

it("opens without searches when they can't be read, and says so", async () => {
  const notices = technician.device.application as unknown as Application;
  const showQuickMessage = vi.spyOn(notices.getApplicationQuickMessageHandler(), "showQuickMessage");
  technician.device.refused = "SELECT";
  const handler = vi.fn();
  await engine.run({ onReady: { handler } });
  expect(handler).toHaveBeenCalledOnce();
  expect(engine.getMetaModel()).toEqual([]);
  expect([engine.searchResultsMaxCount, engine.defaultResultsMaxCount]).toEqual([null, 25]);
  // The three readings each have a fallback, but only the one for the searches tells the
  // technician, so one message is expected.
  expect(showQuickMessage).toHaveBeenCalledOnce();
});
