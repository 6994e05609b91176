/*
 * Runs the configured machine search end to end: each test puts a question to SearchInstallBase
 * through `ask` and compares the rows that come from a started device's database. The machines are
 * stored once, before the first test, and all tests share them, so a test that changes a name or a
 * status puts it back for those that follow. Messages to the technician collect in `told`; a test
 * that expects one empties the list as it checks it. The helpers build the office's field settings
 * and a default question, which a test overrides in part.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { SearchField } from "../configuration/explorer-configuration.ts";
import { SearchInstallBase } from "../operations/search-install-base.ts";
import type { InstalledBaseQuestion, Values } from "../requests.ts";

const MACHINES = "ZAVAZ__Installed_Product__c";
const { device } = await startDevice();
const told: string[] = [];

// Removes the global `parent` that beforeAll sets.
afterAll(() => vi.unstubAllGlobals());

/** Machines of a customer that no other test data refers to. */
const STORED: Values[] = [
  {
    Id: "pump",
    Name: "Pump 100%",
    ZAVAZ__Status__c: "Installed",
    ZAVAZ__Options__c: "Heating;Remote access",
    ZAVAZ__Date_Installed__c: "2026-01-05",
    ZAVAZ__Last_Reading__c: "2026-01-05 08:00:00",
    ZAVAZ__Wear__c: 5,
    ZAVAZ__Product__c: "leased",
  },
  {
    Id: "press",
    Name: "O'Neill's PRÜFSTAND",
    ZAVAZ__Status__c: "",
    ZAVAZ__Options__c: "Heating;Cooling;Remote access",
    ZAVAZ__Date_Installed__c: "2025-12-31",
    ZAVAZ__Last_Reading__c: "2026-01-04T23:30:00.000+0000",
    ZAVAZ__Wear__c: 10,
    ZAVAZ__Site__c: "hall",
  },
  { Id: "press 2", Name: "prüfstand 1000", ZAVAZ__Site__c: "hall" },
];

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
  // Messages land in `told` instead of on a screen, so that tests can check what the technician
  // would have read.
  Object.assign(device.application, { showQuickMessage: (_type: string, message: string) => void told.push(message) });
  // The stored value stays "Installed" while its label becomes "Fitted". Only with two different
  // words can a test tell whether a search looked at the value or at the label.
  device.run(`UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '"label":"Installed"',
    '"label":"Fitted"') WHERE object_name = '${MACHINES}'`);
  vi.stubGlobal("parent", { KLOR });
  device.run(insertInto<string>("ZAVAZ__Site__c", { Id: "hall", Name: "Halle Süd", ZAVAZ__Account__c: "mill" }));
  // the record itself isn't on the device
  device.run(insertInto<string>("SFRecordName", { Id: "leased", Name: "Leased Pump" }));
  for (const machine of STORED) {
    // Machines at the site have no company of their own, so they belong to the customer "mill"
    // only through the site's account. The pump has no site and names the company itself. Searches
    // for "mill" thus cover both ways of belonging.
    device.run(insertInto<string>(MACHINES, { ...machine, ZAVAZ__Company__c: machine.ZAVAZ__Site__c ? "" : "mill" }));
  }
});

/**
 * Builds a field as the office would configure it. Only the exact type "REFERENCE" adds the site
 * as the object referred to, and `more` comes last, so it can override anything before it.
 */
function field(fieldName: string, displayType = "STRING", more: Partial<SearchField> = {}): SearchField {
  const reference = { relatedObjectName: "ZAVAZ__Site__c", fKeyNameField: "Name" };
  return {
    expressionType: "SRCH_Object_Fields",
    objectName: MACHINES,
    fieldName,
    displayType,
    sequence: "",
    ...(displayType === "REFERENCE" ? reference : {}),
    ...more,
  };
}

const SITE = field("ZAVAZ__Site__c", "REFERENCE");

/**
 * Returns the ids in the order of the rows. Unless a test sets its own order, names are sorted
 * descending: "Pump 100%", "prüfstand 1000", "O'Neill's PRÜFSTAND", which is why the expected
 * lists read pump, press 2, press.
 */
async function find(question: Partial<InstalledBaseQuestion>): Promise<unknown[]> {
  const rows = await ask(SearchInstallBase, {
    displayConfig: [],
    searchFilter: [field("Name"), SITE, field("ZAVAZ__Wear__c", "PERCENT")],
    orderConfig: [field("Name", "STRING", { sortOrder: "Descending" })],
    referenceFilter: [],
    accountDetail: "mill",
    ...question,
  });
  return rows.map(({ Id }) => Id);
}

// The text is tried in the name, the site's name and the wear. "100%" must not find "prüfstand
// 1000", since a typed percent sign is plain text and no wildcard. "süd" finds both presses
// through the name of their site, and "Prüfstand" finds "PRÜFSTAND", so case is ignored for
// umlauts too.
it.each([
  ["", "contains", ["pump", "press 2", "press"]],
  ["100", "contains", ["pump", "press 2"]],
  ["100%", "Contains", ["pump"]],
  ["o'neill's", "sw", ["press"]],
  ["Prüfstand", "ew", ["press"]],
  ["PRÜFSTAND 1000", "eq", ["press 2"]],
  ["süd", "ew", ["press 2", "press"]],
  ["10", "eq", ["press"]], // found in the field for wear
  ["' OR 1=1 --", "contains", []],
] as const)("finds %j, %s", async (text, searchCondition, expected) => {
  expect(await find({ text, searchCondition })).toEqual(expected);
});

it("looks for names where the office has chosen no field to search", async () => {
  // No name holds "zzz". If the text were dropped for want of a field, all three machines would
  // come back.
  expect(await find({ text: "zzz", searchFilter: [] })).toEqual([]);
});

it("finds all machines of a customer when nothing else is asked", async () => {
  expect(await ask(SearchInstallBase, { accountDetail: "mill", displayConfig: null })).toHaveLength(STORED.length);
});

/**
 * The default number suits a criterion that stands alone; tests that combine several give each its
 * own.
 */
function criterion(fieldName: string, displayType: string, operatorValue: string, operand = "", sequence = "1.0000") {
  return field(fieldName, displayType, { operatorValue, operand, sequence });
}

// "between" is no known condition and "lt" has nothing to compare with, so both let every machine
// pass. For multipicklists "in" wants whole choices, so "Heat" finds nothing, while "Includes"
// looks for a piece of text and finds "Heating". A wear of 10 is greater than 9 only if both are
// compared as numbers. An empty status is not equal to "Installed", yet it is neither less nor
// greater than anything.
it.each([
  ["Status__c", "PICKLIST", "Equals", "installed", ["pump"]],
  ["Status__c", "PICKLIST", "ne", "Installed", ["press 2", "press"]],
  ["Status__c", "PICKLIST", "isnull", "", ["press 2", "press"]],
  ["Status__c", "PICKLIST", "between", "x", ["pump", "press 2", "press"]],
  ["Status__c", "PICKLIST", "ew", "led", ["pump"]],
  ["Status__c", "PICKLIST", "ge", "installed", ["pump"]],
  ["Wear__c", "PERCENT", "eq", "5", ["pump"]],
  ["Wear__c", "PERCENT", "gt", "9", ["press"]],
  ["Wear__c", "PERCENT", "Less or Equal To", "5", ["pump"]],
  ["Wear__c", "PERCENT", "lt", "", ["pump", "press 2", "press"]],
  ["Options__c", "MULTIPICKLIST", "in", "Cooling, Heating", ["press"]],
  ["Options__c", "MULTIPICKLIST", "in", "Heat", []],
  ["Options__c", "MULTIPICKLIST", "notin", "Cooling", ["pump", "press 2"]],
  ["Options__c", "MULTIPICKLIST", "Includes", "Heat", ["pump", "press"]],
  ["Date_Installed__c", "DATE", "eq", "Today", ["pump"]],
  ["Date_Installed__c", "DATE", "lt", "YESTERDAY", ["press"]],
  ["Last_Reading__c", "DATETIME", "eq", "today", ["pump", "press"]],
  ["Last_Reading__c", "DATETIME", "Not Equal", "today", ["press 2"]],
  ["Last_Reading__c", "DATETIME", "gt", "NOW", []],
  ["Last_Reading__c", "DATETIME", "lt", "2026-01-05 08:00:00", ["press"]],
  ["Site__c", "REFERENCE", "contains", "süd", ["press 2", "press"]],
  ["Product__c", "REFERENCE", "eq", "Leased Pump", ["pump"]],
  ["Site__c", "REFERENCE", "notcontain", "süd", ["pump"]],
  ["Site__c", "REFERENCE", "Equals", "HALLE SÜD", ["press 2", "press"]],
])("shows only those that the office wants: %s, a %s, %s %j", async (name, type, operator, operand, expected) => {
  // Only Date is faked, so real timers go on working while the search is awaited. The press was
  // read at 23:30 UTC on 4 January, which is 00:30 on 5 January in Berlin; that is why it counts
  // as read "today".
  vi.useFakeTimers({ now: Date.parse("2026-01-05T12:00:00Z"), toFake: ["Date"] });
  DatetimeUtil.setTimezone("Europe/Berlin");
  const referenceFilter = [criterion(`ZAVAZ__${name}`, type, operator, operand)];
  expect(await find({ referenceFilter })).toEqual(expected);
  vi.useRealTimers();
});

it("sorts names with umlauts as the alphabet does", async () => {
  device.run(`UPDATE ${MACHINES} SET Name = 'Ölpumpe' WHERE Id = 'pump'`);
  // Ö has to sort with O, between "prüfstand 1000" and "O'Neill's". By character codes it would
  // come after every plain letter and thus first in this descending list.
  expect(await find({})).toEqual(["press 2", "pump", "press"]);
  // Later tests look for the pump by its old name.
  device.run(`UPDATE ${MACHINES} SET Name = 'Pump 100%' WHERE Id = 'pump'`);
});

it("finds, shows and sorts choices by what the technician calls them", async () => {
  device.run(`UPDATE ${MACHINES} SET ZAVAZ__Status__c = 'Ordered' WHERE Id = 'press'`);
  const status = field("ZAVAZ__Status__c", "PICKLIST", { sortOrder: "Descending" });
  // "fitt" occurs only in the label "Fitted"; the pump's stored value is still "Installed".
  expect(await find({ searchFilter: [status], text: "fitt" })).toEqual(["pump"]);
  const rows = await ask(SearchInstallBase, {
    displayConfig: [status],
    searchFilter: [],
    orderConfig: [status],
    referenceFilter: [criterion("ZAVAZ__Status__c", "PICKLIST", "isnotnull")],
    accountDetail: "mill",
  });
  // The first value of a row is its Id, the second the status. The machine without a status is
  // kept out by "isnotnull".
  expect(rows.map((row) => Object.values(row)[1])).toEqual(["Ordered", "Fitted"]);
  device.run(`UPDATE ${MACHINES} SET ZAVAZ__Status__c = '' WHERE Id = 'press'`);
});

it("knows the technician's own machines", async () => {
  device.run(`UPDATE ${MACHINES} SET OwnerId = '${device.application.getUserInfo().UserId}' WHERE Id = 'pump'`);
  device.run(`UPDATE ${MACHINES} SET OwnerId = 'somebody' WHERE Id = 'press'`);
  const found = (operator: string) =>
    find({ referenceFilter: [criterion("OwnerId", "REFERENCE", operator, "KLOR.CurrentUser")] });
  expect(await found("eq")).toEqual(["pump"]);
  // The third machine has no owner. Comparing null with `<>` gives null in SQL, so it is found
  // neither as the technician's own nor as somebody else's.
  expect(await found("ne")).toEqual(["press"]);
});

it("joins the criteria by their own numbers", async () => {
  const wears = (percent: string, sequence: string) => criterion("ZAVAZ__Wear__c", "PERCENT", "eq", percent, sequence);
  const isOld = criterion("ZAVAZ__Last_Reading__c", "DATETIME", "lt", "2026-01-07", "3.0000");
  // The numbers are out of order and have a gap, so an expression can only work by the number of a
  // criterion, not by its place in the list. "10" must also not be read as a 1.
  const referenceFilter = [wears("5", "10.0000"), wears("10", "1.0000"), isOld];
  const cases: [string | undefined, string[]][] = [
    ["10", ["pump"]],
    ["1 OR 10", ["pump", "press"]],
    ["NOT 3", ["press 2"]], // the machine without a last reading
    ["NOT (1 OR 10) AND 2", ["press 2"]], // the device doesn't have the table of criterion 2, so it is ignored
    [undefined, []],
    ["1) OR (1=1", []],
  ];
  // Without an expression all three criteria must hold, and no machine has a wear of both 5 and
  // 10. The last expression would find everything if it reached the statement as written; it is
  // refused with a message instead.
  for (const [advancedExpression, expected] of cases) {
    expect(await find({ referenceFilter, advancedExpression }), advancedExpression).toEqual(expected);
  }
  // Taking the messages out leaves the list empty for the last test, which expects exactly its own
  // two.
  expect(told.splice(0)).toEqual(["This search can't be used until the office changes it: 1) OR (1=1"]);
  const alike = [wears("5", "1.0000"), criterion("ZAVAZ__Wear__c", "PERCENT", "gt", "1", "1.0000")];
  // Two criteria share the number 1. If the second replaced the first, the press with its wear of
  // 10 would be found as well.
  expect(await find({ referenceFilter: alike })).toEqual(["pump"]);
});

it("shows records by their names, moments by the device's clock, and what another record holds", async () => {
  // The city is in the account that the machine's company field refers to, so it is reached
  // through the relationship.
  const company = { lookupFieldAPIName: "ZAVAZ__Company__r", objectName2: "Account", objectName: "Account" };
  device.run(insertInto<string>("Account", { Id: "mill", Name: "Mill", BillingCity: "Kiel" }));
  const rows = await ask(SearchInstallBase, {
    displayConfig: [
      SITE,
      field("ZAVAZ__Last_Reading__c", "DATETIME"),
      field("BillingCity", "STRING", company),
      field("Name"),
      field("Name"),
      field("ZAVAZ__Product__c", ""), // the office hasn't said that it is a reference, or to what
      field("Phone"), // nor that this is the customer's
    ],
    searchFilter: [field("Name")],
    orderConfig: [],
    referenceFilter: [],
    text: "Pump 100%",
  });
  // Each key ends in the column's place, which keeps the two Name columns apart. The pump has no
  // site, so that column is null. Day and hour are left open, because the moment is shown in the
  // time zone of the computer that runs the test.
  expect(rows).toEqual([
    {
      Id: "pump",
      [`${MACHINES}_ZAVAZ__Site__c_1`]: null,
      [`${MACHINES}_ZAVAZ__Last_Reading__c_2`]: expect.stringMatching(/^2026-01-0\d\u00a0{3}\d\d:\d0:00$/),
      Account_BillingCity_3: "Kiel",
      [`${MACHINES}_Name_4`]: "Pump 100%",
      [`${MACHINES}_Name_5`]: "Pump 100%",
      [`${MACHINES}_ZAVAZ__Product__c_6`]: "Leased Pump",
      [`${MACHINES}_Phone_7`]: null,
    },
  ]);
});

it("finds machines also where the technician may not see whose field is shown", async () => {
  // No field of the machine belongs to this relationship, so the phone can't be reached. It drops
  // out of the searching and the sorting, and the machine is still found by its name.
  const hidden = { lookupFieldAPIName: "Contract__r", objectName2: "Account", sortOrder: "Ascending" } as const;
  const phone = field("Phone", "STRING", hidden);
  const question = {
    displayConfig: [field("Name"), phone],
    searchFilter: [phone, field("Name")],
    orderConfig: [phone],
  };
  expect(await find({ ...question, text: "pump" })).toEqual(["pump"]);
});

it("says so when it fails, since nothing found would mean that there is nothing", async () => {
  // The site has no such field to sort by. The result is empty as if nothing matched, so only the
  // message tells the two apart.
  expect(await find({ orderConfig: [{ ...SITE, fKeyNameField: "Gone__c", sortOrder: "Ascending" }] })).toEqual([]);
  // The default question sorts by name, so its statement contains these words.
  device.refused = "ORDER BY";
  expect(await find({})).toEqual([]);
  device.refused = undefined;
  const [ofOffice, ofDevice] = told.splice(0);
  expect(ofOffice).toBe("This search can't be used until the office changes it: ZAVAZ__Site__c.Gone__c");
  expect(ofDevice).toBe("The device could not be searched.");
});
