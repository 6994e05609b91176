import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { accessData } from "#container/laptop/data-access";
import { KLOR } from "#lib/utils";
import { type Answer, answerOf } from "#modules/com.tarvonel.client.mvc/src/api";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { AbstractClient, Command } from "../../nativeservice.ts";
import type { Row } from "../../tables.ts";
import { deleteFrom, insertInto } from "../../utils/statements.ts";
import { addOpenRecordRemoteId } from "../../utils/sync-data/open-records.ts";
import { logger } from "../logger.ts";
import type { FoundRecord, LookupField, LookupQuestion } from "../lookup.ts";
import { GetBubbleData } from "./get-bubble-data.ts";
import { GetLookupConfig } from "./get-lookup-config.ts";

const MACHINES = "ZAVAZ__Installed_Product__c";
const DAIRY = "001000000000001AAA";
const CLINIC = "001000000000002AAA";
const CONTACTS = "/services/data/v35.0/sobjects/Contact";

const { device } = await startDevice();

beforeAll(async () => {
  for (const LastName of ["O'Neil & Söhne", "100% Müller", "1000 Müller", "' OR '1'='1"]) {
    await device.technician.post(CONTACTS, { LastName });
  }
  await device.open();
  await device.readMetadata();
  // only the server has these
  for (const LastName of ["Zacharias Neu", "anna neu"]) {
    await device.technician.post(CONTACTS, { LastName, AccountId: DAIRY });
  }
  await device.technician.post(CONTACTS, { LastName: "Nobody's neu" });
});
afterEach(() => {
  vi.restoreAllMocks();
  device.isConnected = true;
  device.refused = undefined;
});

/** A lookup field on a page that is about a customer. */
function fieldOf(customer: string): LookupField {
  return { getDataBinding: () => ({ getRelatedBindingValue: () => customer }) };
}

function configure(filter: Partial<Row<"SFNamedSearchCriteria">>): void {
  device.run(insertInto("SFNamedSearchCriteria", filter));
}

function lookUp(question: Partial<LookupQuestion>) {
  const ask: LookupQuestion = { ObjectName: "Contact", callType: "DATA", field: fieldOf(DAIRY), ...question };
  return answerOf<Answer<"DPXDELIVERY.GET_LOOKUPCONFIG">>((responder) =>
    new GetLookupConfig().performAsync(ask, responder),
  );
}

async function namesFor(question: Partial<LookupQuestion>): Promise<unknown[]> {
  return (await lookUp(question)).data.map((record) => entriesOf(record)["Name"]);
}

function entriesOf({ FieldMap }: FoundRecord): Record<string, unknown> {
  return Object.fromEntries(FieldMap.map(({ key, value }) => [key, value]));
}

const OF_DAIRY = { LookupContext: DAIRY, LookupQueryField: "AccountId" };
const IN_VAN = { ObjectName: "Product2", filtersToQuery: ["NC_2"], userTrunk: "a0S000000000007EAA" };

it.each<[string, Partial<LookupQuestion>, string[]]>([
  ["a text anywhere", { KeyWord: "an" }, ["Anna Brandt"]],
  ["a beginning", { KeyWord: "e", SearchOperator: "sw" }, ["Eva Falk"]],
  ["an end", { KeyWord: "T", SearchOperator: "ew" }, ["Anna Brandt", "David Ernst"]],
  ["a whole text", { KeyWord: "eva falk", SearchOperator: "eq" }, ["Eva Falk"]],
  ["a word with a keyboard's blank", { KeyWord: "Brandt " }, ["Anna Brandt"]],
  ["a quote", { KeyWord: "'" }, ["' OR '1'='1", "O'Neil & Söhne"]],
  ["SQL", { KeyWord: "' OR '1'='1" }, ["' OR '1'='1"]],
  ["umlauts in capitals", { KeyWord: "MÜLLER" }, ["100% Müller", "1000 Müller"]],
  ["a whole text with an umlaut", { KeyWord: "o'neil & SÖHNE", SearchOperator: "eq" }, ["O'Neil & Söhne"]],
  ["accents left out, and a tablet's apostrophe", { KeyWord: "o’neil & sohne" }, ["O'Neil & Söhne"]],
  ["accents that the office leaves out", { KeyWord: "Éva" }, ["Eva Falk"]],
  ["a joker", { KeyWord: "100%M" }, ["100% Müller", "1000 Müller"]],
  ["a town", { ObjectName: "Account", KeyWord: "kiel" }, ["Harbour Clinic", "Northfield Dairy"]],
  ["contacts of the customer", OF_DAIRY, ["Anna Brandt", "Ben Carlsen", "Clara Dietz"]],
  ["those with a mobile number", { ...OF_DAIRY, filtersToQuery: ["NC_3"] }, ["Anna Brandt"]],
  ["parts in the van", IN_VAN, ["Seal Kit SK-1", "Valve V-10"]],
  [
    "machines of the customer",
    { ObjectName: MACHINES, LookupRecordId: "SRCH_IP_ACCOUNT", field: fieldOf(CLINIC) },
    ["FM-20 No. 1003"],
  ],
])("finds %s", async (_, question, names) => {
  expect(await namesFor(question)).toEqual(names);
});

it("finds what goes with the customer also where only the responder says which field it is for", async () => {
  const parent = { getReferenceMetaModel: () => fieldOf(CLINIC) };
  const ask: LookupQuestion = { ObjectName: MACHINES, LookupRecordId: "SRCH_IP_ACCOUNT", callType: "DATA" };
  const answer = await answerOf<Answer<"DPXDELIVERY.GET_LOOKUPCONFIG">>((responder) =>
    new GetLookupConfig().performAsync(ask, { ...responder, parent }),
  );
  expect(answer.data.map((record) => entriesOf(record)["Name"])).toEqual(["FM-20 No. 1003"]);
});

it("shows the first by name where there are more than it shows, and says so", async () => {
  device.run(`INSERT INTO Product2 (Id, Name) VALUES
    ('01t000000000999AAA', '1st Aid Kit'), ('01t998', 'Äußerer Ring'), ('01t997', 'Čerpadlo')`);
  const names = await namesFor({ ObjectName: "Product2" });
  expect(names[0]).toBe("1st Aid Kit");
  expect(names).toEqual(expect.arrayContaining(["Äußerer Ring", "Čerpadlo"]));
  expect(await lookUp({ ObjectName: "Product2" })).toMatchObject({ isFull: true });
  expect(await lookUp({ ObjectName: "Product2", KeyWord: "Aid" })).toMatchObject({ isFull: false });
});

it("lets several filters on one object hold until they are switched off", async () => {
  for (const [id, parent_object_criteria] of [
    ["NC_7", "Title LIKE '%manager'"],
    ["NC_8", "FirstName = 'Finn'"],
  ] as const) {
    const filter = { source_object_name: "Contact", field_name: "AccountId", default_on: "true" } as const;
    configure({ id, named_search: "SRCH_ACCOUNT", rule_type: "SRCH_CRITERIA", parent_object_criteria, ...filter });
  }
  expect(await namesFor({ ObjectName: "Account" })).toEqual(["Harbour Clinic"]);
  expect(await namesFor({ ObjectName: "Account", filtersToQuery: [] })).toHaveLength(3);
});

it("finds records also by their type, where only some types are offered", async () => {
  const parent_object_criteria = "RecordType.Name = 'Machine'";
  configure({ id: "NC_10", named_search: "SRCH_IP", rule_type: "SRCH_OBJECT", parent_object_criteria });
  const machines = ["FM-20 No. 1001", "FM-20 No. 1002", "FM-20 No. 1003"];
  expect(await namesFor({ ObjectName: MACHINES, KeyWord: "mach" })).toEqual(machines);
});

it("finds records by their name where the technician may not see the fields that are to be searched", async () => {
  device.run(
    "UPDATE SFNamedSearchComponent SET field_name = 'Secret__c' WHERE search_object_field_type = 'Search' AND named_search = 'SRCH_SITE'",
  );
  const [first, ...others] = await namesFor({ ObjectName: "ZAVAZ__Site__c" });
  expect(others).not.toEqual([]);
  expect(await namesFor({ ObjectName: "ZAVAZ__Site__c", KeyWord: String(first) })).toEqual([first]);
});

it.each<[string, string, Partial<LookupQuestion>]>([
  ["the name of a customer who isn't on the device", "ZAVAZ__Company__c", { KeyWord: "acme ag", SearchOperator: "eq" }],
  ["the word for a choice", "ZAVAZ__Order_Type__c", { KeyWord: "repair WORK" }],
])("finds records by what their rows show: %s", async (_, field_name, question) => {
  const ObjectName = "ZAVAZ__Service_Order__c";
  const named_search = `SRCH_${field_name}`;
  const order = { Name: "WO-7", ZAVAZ__Company__c: "001000000000099AAA", ZAVAZ__Order_Type__c: "Repair" };
  device.run(insertInto("SFNamedSearch", { search_sfid: named_search, object_name: ObjectName }));
  device.run(insertInto("SFNamedSearchComponent", { named_search, field_name, search_object_field_type: "Search" }));
  device.run(`DELETE FROM ${ObjectName}`);
  device.run(insertInto(ObjectName, { Id: "a0W000000000099AAA", ...order }));
  device.run("INSERT OR REPLACE INTO SFRecordName (Id, Name) VALUES ('001000000000099AAA', 'Acme AG')");
  expect(await namesFor({ ObjectName, LookupRecordId: named_search, ...question })).toEqual(["WO-7"]);
});

it("brings the name of what stands for a chosen record, also where its rows don't show that", async () => {
  const search = { search_sfid: "SRCH_OWNER", object_name: "Contact", default_lookup_column: "OWNERID" };
  device.run(insertInto("SFNamedSearch", { ...search, no_of_lookup_records: "10" }));
  for (const search_object_field_type of ["Result", "Search"] as const) {
    device.run(
      insertInto("SFNamedSearchComponent", {
        named_search: "SRCH_OWNER",
        field_name: "name",
        search_object_field_type,
      }),
    );
  }
  const { namesearchinfo, data } = await lookUp({ LookupRecordId: "SRCH_OWNER", KeyWord: "Anna" });
  expect(namesearchinfo.namedSearch[0]!.namedSearchHdr).toEqual({ ZAVAZ__Default_Lookup_Column__c: "OwnerId" });
  expect(data.map(entriesOf)).toMatchObject([{ Name: "Anna Brandt", OwnerId: "Erik Lund" }]);
});

it("finds what belongs to a customer whom the server has just taken over from the device", async () => {
  addOpenRecordRemoteId("001_local_1_1", CLINIC);
  const question = { LookupContext: "001_local_1_1", LookupQueryField: "AccountId" };
  expect(await namesFor(question)).toEqual(["David Ernst", "Eva Falk", "Finn Gross"]);
});

it("tells how to show what it has found", async () => {
  const { namesearchinfo, data, advFilters } = await lookUp({ KeyWord: "Anna", formFillFields: ["OwnerId"] });
  const [{ namedSearchHdr, namedSearchDetails }] = namesearchinfo.namedSearch as [
    (typeof namesearchinfo.namedSearch)[0],
  ];
  expect(namedSearchHdr).toEqual({ ZAVAZ__Default_Lookup_Column__c: "Name" });
  expect(namedSearchDetails[0]!.fields[1]).toEqual({
    ZAVAZ__Field_Name__c: "AccountId",
    ZAVAZ__Sequence__c: "2.0000",
    ZAVAZ__Search_Object_Field_Type__c: "Result",
    nameField: null,
    dataType: "REFERENCE",
    relationshipName: "Account",
  });
  expect(entriesOf(data[0]!)).toMatchObject({
    Id: "003000000000001AAA",
    AccountId: "Northfield Dairy",
    AccountId__key: DAIRY,
    FirstName: "Anna", // isn't shown, but a mapping may want it
    OwnerId: "Erik Lund", // isn't shown either, and this user isn't on the device
    OwnerId__key: "005000000000001AAA",
  });
  expect(advFilters).toMatchObject([{ key: "NC_3", filterName: "With mobile number", defaultOn: "false" }]);
});

describe("at the server", () => {
  const ONLINE = { ...OF_DAIRY, searchOnlineRecord: true };

  it("finds what the device doesn't have, by the same filters", async () => {
    expect(await namesFor(ONLINE)).toEqual(["Anna Brandt", "Ben Carlsen", "Clara Dietz", "Zacharias Neu", "anna neu"]);
    expect(await namesFor({ ...ONLINE, filtersToQuery: ["NC_3"] })).toEqual(["Anna Brandt"]);
    expect(await namesFor({ ...ONLINE, LookupContext: "", KeyWord: "neu" })).toEqual(["Nobody's neu"]); // no customer yet
    expect(await namesFor({ searchOnlineRecord: true, KeyWord: "y's" })).toEqual(["Nobody's neu"]);
    const formFillFields = ["LastName", "IsDeleted", "CreatedDate"];
    const [anna] = (await lookUp({ ...ONLINE, KeyWord: "anna neu", formFillFields })).data;
    expect(entriesOf(anna!)).toMatchObject({
      AccountId: "Northfield Dairy",
      AccountId__key: DAIRY,
      LastName: "anna neu",
      IsDeleted: "false",
      CreatedDate: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
    });
  });

  it("knows what found records refer to, also where that comes as records in place of names", async () => {
    const Id = "003000000000099AAA";
    const Account = { attributes: { type: "Account" }, Name: "Harbour Clinic" };
    const client = KLOR.Package("com.tarvonel.client.nativeservice")["Client"] as typeof AbstractClient;
    const execute = client.execute;
    vi.spyOn(client, "execute").mockImplementation((command: Command) => {
      if (command.type !== "HTTP") return execute(command);
      const data = { records: [{ Id, Name: "Greta Holm", AccountId: CLINIC, Account, OwnerId: "005", Owner: null }] };
      command.callback!.handler.call(command.callback!.context, { success: true, data: JSON.stringify(data) });
    });
    const { data } = await lookUp({ searchOnlineRecord: true, KeyWord: "greta", formFillFields: ["OwnerId"] });
    const owner = { OwnerId: "", OwnerId__key: "005" }; // a user whom the technician may not see
    expect(data.map(entriesOf)).toMatchObject([{ Id, AccountId: "Harbour Clinic", AccountId__key: CLINIC, ...owner }]);
  });

  it("finds cases, which have no name but a number, and what belongs to them", async () => {
    const search_sfid = "SRCH_BY_CASE";
    // the office hasn't said that this is a reference, and wants fewer records than none
    const component = { named_search: search_sfid, field_name: "ZAVAZ__Case__c" };
    device.run(insertInto("SFNamedSearch", { search_sfid, default_lookup_column: "Name", no_of_lookup_records: "-1" }));
    device.run(insertInto("SFNamedSearchComponent", { ...component, search_object_field_type: "Search" }));
    const online = { searchOnlineRecord: true, KeyWord: "00001031" };
    const found = { data: { length: 1 }, hasFailedOnline: false };
    expect(await lookUp({ ...online, ObjectName: "Case" })).toMatchObject(found);
    const orders = { ObjectName: "ZAVAZ__Service_Order__c", LookupRecordId: search_sfid };
    expect(await lookUp({ ...online, ...orders })).toMatchObject(found);
  });

  it("finds nothing without a connection, or when the server fails, and says so", async () => {
    device.isConnected = false;
    expect(await lookUp(ONLINE)).toMatchObject({ data: { length: 3 }, hasFailedOnline: true });
    device.isConnected = true;
    expect(await lookUp(ONLINE)).toMatchObject({ data: { length: 5 }, hasFailedOnline: false });
    device.refused = "getLookupData";
    expect(await lookUp(ONLINE)).toMatchObject({ data: { length: 3 }, hasFailedOnline: true });
  });

  it("uses filters that only the server can read, and the device tells which", async () => {
    configure({
      id: "NC_9",
      named_search: "SRCH_SITE",
      rule_type: "SRCH_OBJECT",
      name: "Best customers",
      parent_object_criteria: "ZAVAZ__Account__c IN (SELECT Id FROM Account WHERE Name LIKE 'H%' LIMIT 5)",
    });
    const log = vi.spyOn(logger(), "error");
    const question = { ObjectName: "ZAVAZ__Site__c" };
    expect(await lookUp(question)).toMatchObject({ data: [], mistake: "Best customers" });
    expect(log).toHaveBeenCalledWith(expect.stringContaining('the filter "Best customers" of the lookup SRCH_SITE'));
    expect(await namesFor({ ...question, searchOnlineRecord: true })).toEqual(["Main Building", "Ward 3"]);
  });
});

it("tells which field of a filter the device doesn't have, and nothing of that after another failure", async () => {
  const filter = { source_object_name: "Contact", field_name: "AccountId", parent_object_criteria: "Secret__c = true" };
  configure({ id: "NC_11", named_search: "SRCH_ACCOUNT", rule_type: "SRCH_CRITERIA", ...filter });
  const question = { ObjectName: "Account", filtersToQuery: ["NC_11"] };
  expect(await lookUp(question)).toMatchObject({ data: [], mistake: "Secret__c" });
  device.run("UPDATE SFNamedSearchCriteria SET source_object_name = NULL, name = 'Secret ones' WHERE id = 'NC_11'");
  expect(await lookUp(question)).toMatchObject({ data: [], mistake: "Secret ones" });
  device.refused = "FROM `Account` AS MAIN";
  expect(await lookUp({ ObjectName: "Account" })).toMatchObject({ data: [], mistake: undefined });
});

it("asks the laptop's other application for machines that it may know", async () => {
  const client = KLOR.Package("com.tarvonel.client.nativeservice")["Client"] as typeof AbstractClient;
  const execute = client.execute;
  vi.spyOn(client, "execute").mockImplementation((command: Command) => {
    if (command.type !== "DATAACCESSAPI") return execute(command);
    device.run(insertInto(MACHINES, { Id: "a0I000000000099AAA", Name: "Mixer: 7", ZAVAZ__Company__c: CLINIC }));
    const data = accessData(device as never, command.method!, command.parameters!);
    device.run(deleteFrom(MACHINES, { Id: "a0I000000000099AAA" }));
    command.callback!.handler.call(command.callback!.context, { success: true, data });
  });
  const question = { ObjectName: MACHINES, LookupRecordId: "SRCH_IP_ACCOUNT", field: fieldOf(CLINIC) };
  expect(await namesFor(question)).toEqual(["FM-20 No. 1003", "Mixer: 7"]);
});

it("finds objects without a search of their own by their names", async () => {
  const { data, advFilters } = await lookUp({ ObjectName: "Task", KeyWord: "a" });
  expect(data.map((record) => entriesOf(record)["Subject"])).not.toEqual([]);
  expect(advFilters).toEqual([]);
});

it("finds records by their names where the office has deleted the search, or only begun to set it up", async () => {
  device.run(insertInto("SFNamedSearch", { search_sfid: "SRCH_BEGUN", object_name: "Contact" }));
  for (const LookupRecordId of ["SRCH_DELETED", "SRCH_BEGUN"]) {
    expect(await namesFor({ LookupRecordId, KeyWord: "Anna" })).toEqual(["Anna Brandt"]);
  }
});

it("finds nothing while it can't know what the filters keep away", async () => {
  device.refused = "SFNamedSearchCriteria";
  const { data, namesearchinfo } = await lookUp({ ObjectName: MACHINES, LookupRecordId: "SRCH_IP_ACCOUNT" });
  expect([data, namesearchinfo]).toEqual([
    [],
    { namedSearch: [{ namedSearchHdr: {}, namedSearchDetails: [{ fields: [] }] }] },
  ]);
});

it("fails for an object that the device doesn't know", async () => {
  await expect(lookUp({ ObjectName: "Travel" })).rejects.toContain("Travel");
});

it.each([
  [
    { ObjectName: "Contact", RecordId: "003000000000004AAA" },
    {
      Name: "David Ernst",
      AccountId: "Harbour Clinic",
      Title: "Facility Manager",
      Phone: "+49 431 5550114",
      Email: "",
      MobilePhone: "+49 170 5550114",
    },
  ],
  // numbers are left out
  [
    { ObjectName: "Product2", RecordId: "01t000000000003AAA", LookupRecordId: "SRCH_PRODUCT" },
    { Name: "Seal Kit SK-1", Family: "Seals" },
  ],
  [{ ObjectName: "Contact", RecordId: "003000000000099AAA" }, { "": "Info not available" }],
  [{ ObjectName: "Travel", RecordId: "1" }, { "": "Info not available" }],
])("sums up %j", async (question, info) => {
  const { bubbleinfo } = await answerOf<Answer<"DPXDELIVERY.GET_BUBBLEDATA">>((responder) =>
    new GetBubbleData().performAsync(question, responder),
  );
  expect(Object.fromEntries(bubbleinfo.map(({ key, value }) => [key, value]))).toEqual(info);
});
