/*
 * Runs whole queries as text against the demonstration records and compares what they find, or the
 * words with which they are refused. The records and one person's view of them are made once and
 * shared by the tests, which only read them. The clock stands still meanwhile, because words such
 * as TODAY get their meaning when a query is read. The last test goes below whole queries and
 * joins a literal and a comparison by hand.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { Crm } from "#org/crm/crm";
import { fillWithDemonstration } from "#org/crm/demonstration";
import { findObject } from "#org/crm/objects";
import { Records } from "#org/crm/records";
import { comparison } from "#org/query/comparison";
import { readLiteral } from "#org/query/literal";
import { runQuery } from "#org/query/query";

const records = new Records();
let crm: Crm;

beforeAll(() => {
  // Only Date is faked, so real timers go on running. Noon in UTC is 05:00 in Arizona and 13:00 in
  // Germany.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-01-15T12:00:00Z") }); // one day in Arizona and in Germany
  fillWithDemonstration({ records, contents: new Map() });
  // The person is looked up among the records, so these must be filled in first.
  crm = new Crm(records, records.find("005000000000001AAA")!);
});
afterAll(() => {
  vi.useRealTimers();
});

/**
 * Reads the last selected field, so that a query can select others before it, as "BillingCity,
 * Name" does.
 */
function names(text: string): unknown[] {
  const { fields, records } = runQuery(crm, text);
  return records.map((record) => fields.at(-1)!.read(record));
}

it.each([
  ["a text in any letter case", "select name FROM account WHERE NAME = 'harbour clinic'", ["Harbour Clinic"]],
  [
    "a pattern, over a reference",
    "SELECT Name FROM ZAVAZ__Site__c WHERE ZAVAZ__Account__r.Name LIKE 'north%' AND NOT (Name LIKE '%PLANT')",
    ["Filling Hall"],
  ],
  [
    "NOT before OR, AND before OR",
    "SELECT Name FROM Account WHERE NOT Name LIKE '%a%' OR Phone != null AND NumberOfEmployees > 100",
    ["Northfield Dairy"],
  ],
  [
    "what a query inside names, and a list",
    `SELECT Name FROM Product2 WHERE Id IN (SELECT ZAVAZ__Product__c FROM ZAVAZ__Installed_Product__c
      WHERE ZAVAZ__Company__c IN ('001000000000001')) AND Family NOT IN ('Seals', 'Pumps') ORDER BY Name DESC`,
    ["Filling Machine FM-20", "Control Panel CP-2"],
  ],
  [
    "nothing, as an empty text too",
    "SELECT Name FROM ZAVAZ__Installed_Product__c WHERE ZAVAZ__Company__c = '' OR ZAVAZ__Site__c = null",
    ["Spare Pump No. 2002"],
  ],
  [
    "what has several choices by those that are made",
    "SELECT Name FROM ZAVAZ__Installed_Product__c WHERE ZAVAZ__Options__c INCLUDES ('Cooling;Heating', 'Remote access')",
    ["FM-20 No. 1002"],
  ],
  [
    "the day by the person's own clock",
    "SELECT Subject FROM Event WHERE StartDateTime = YESTERDAY OR Subject = 'Van check'",
    ["Van check", "Belt check"],
  ],
  [
    "moments up to and including one",
    "SELECT Name FROM ZAVAZ__Installed_Product__c WHERE CreatedDate <= TODAY AND LastModifiedDate > 2000-01-01T00:00:00Z AND ZAVAZ__Wear__c >= 35",
    ["FM-20 No. 1002"],
  ],
  [
    "a part of the sorted rows, empty ones last",
    "SELECT BillingCity, Name FROM Account ORDER BY BillingCity NULLS LAST, Name DESC LIMIT 2 OFFSET 1",
    ["Harbour Clinic", "Old Mill Bakery"],
  ],
  [
    "texts with escaped characters",
    "SELECT Name FROM Attachment WHERE Name = 'Driver\\'s note.txt' OR Name LIKE '%\\_%' OR Name = 'pl\\u0061n A/B.pdf'",
    ["Driver's note.txt", "plan A/B.pdf", "WO_REPORT.html"],
  ],
])("finds %s", (_, text, found) => {
  // The order counts too, even for the queries without ORDER BY.
  expect(names(text)).toEqual(found);
});

it.each([
  ["SELECT Nonsense FROM Account", "Account has no field Nonsense"],
  ["SELECT Id FROM Travel", "no object Travel"],
  ["SELECT Id FROM ZAVAZ__Travel_Policy__c", "you may not see it"],
  ["SELECT Id FROM Account WHERE Id = 'a0W_local_1_1'", "is no id"],
  ["SELECT Id FROM Account WHERE NumberOfEmployees = '7'", "NumberOfEmployees is a int"],
  ["SELECT Id FROM Account WHERE CreatedDate > 2026-01-31T09:00:00.000+0000", "CreatedDate is a datetime"],
  ["SELECT Id FROM ZAVAZ__Installed_Product__c WHERE ZAVAZ__Options__c LIKE '%Cool%'", "several choices"],
  ["SELECT Id FROM Account WHERE CreatedDate > 2026-01-31", "CreatedDate is a datetime"],
  ["SELECT Id FROM ZAVAZ__Service_Order__c WHERE ZAVAZ__Problem_Description__c LIKE '%leak%'", "too long"],
  ["SELECT Id FROM ZAVAZ__Installed_Product__c ORDER BY ZAVAZ__Options__c", "can't be sorted"],
  ["SELECT Id FORM Account", "FORM"],
])("refuses %s and says why", (text, reason) => {
  // A text given to toThrow has to be contained in the message, so each reason is just a telling
  // part of it.
  expect(() => runQuery(crm, text)).toThrow(reason);
});

it("shows nobody the appointments of others", () => {
  // Records that the person may not see are missing from the answer; the query itself isn't
  // refused.
  expect(names("SELECT Subject FROM Event WHERE Subject = 'Wartung'")).toEqual([]);
});

it("takes a day from midnight to midnight, by the clocks of Arizona", () => {
  const start = findObject("Event")!.field("StartDateTime")!;
  // It is 23:00 on 5 January in Phoenix, seven hours behind UTC, where 6 January has begun. TODAY
  // must mean the 5th.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-01-06T06:00:00Z") });
  const isOnDay = comparison("=", readLiteral(start, "TODAY", "DATE_LITERAL", "America/Phoenix"));
  // The literal already holds the bounds of its day. This also ends the fixed clock from
  // beforeAll, so a test that relies on that clock has to stand above this one.
  vi.useRealTimers();
  const moments = ["2026-01-05T06:59:59", "2026-01-05T07:00:00", "2026-01-06T06:59:59", "2026-01-06T07:00:00"];
  // The day runs from 07:00 UTC on the 5th, which belongs to it, to 07:00 on the 6th, which
  // doesn't.
  expect(moments.map((moment) => isOnDay(`${moment}.000+0000`))).toEqual([false, true, true, false]);
});
