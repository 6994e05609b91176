/*
 * Runs the search event and its condition builder directly on a newly created state, without a
 * server. Most tests rewrite the configured rows of one search, look for a keyword and compare
 * what comes back. They share one store, so rows that a test puts there still count in those after
 * it, and the order of the tests matters.
 */
import { expect, it } from "vitest";
import { Crm } from "#org/crm/crm";
import { findObject } from "#org/crm/objects";
import { runQuery } from "#org/query/query";
import type { Entry } from "#org/service/envelope";
import { criterion as conditionFor } from "#org/service/query-text";
import type { Call } from "#org/service/sync-event";
import { createState } from "#org/state";
import { search } from "./search.ts";

const OBJECT = "a2P000000000111EAA";
const { records } = createState(1);
const crm = new Crm(records, records.find("005000000000001AAA")!);
const fields = records.of("ZAVAZ__Tarvonel_Config_Data__c");
/**
 * Serves as the template for stored criteria: a copy keeps its id, and so replaces it, unless it
 * brings an id of its own.
 */
const criterion = crm.all("ZAVAZ__Tarvonel_Config_Data__c").find((row) => row["ZAVAZ__Operator__c"])!;

async function lookFor(KeyWord: string): Promise<Entry[]> {
  const asked = { ObjectId: OBJECT, KeyWord, SEARCH_OPERATOR: "Contains" };
  const valueMap = Object.entries(asked).map(([key, value]) => ({ key, value }));
  return (await search({ request: { valueMap }, crm } as unknown as Call)).valueMap!;
}

async function find(field: string, type: string, operator: string, operand: string): Promise<string[]> {
  fields.put({
    ...criterion,
    ZAVAZ__Field_Name__c: field,
    ZAVAZ__Display_Type__c: type,
    ZAVAZ__Object_Name__c: type === "REFERENCE" ? "Account" : null,
    ZAVAZ__Operator__c: operator,
    ZAVAZ__Operand__c: operand,
  });
  // The keyword fits WO-00090, WO-00091 and WO-00092, so the criterion alone decides which of them
  // are left.
  return (await lookFor("WO-0009")).map((record) => String(record.valueMap![0]!.value));
}

// An empty type falls back to that of the field, so the third case still compares the company's
// name. An operator that isn't understood, such as equals, restricts nothing. Of the days,
// klor.today loses its prefix and becomes TODAY, while now becomes the current instant.
it.each([
  ["ZAVAZ__Company__c", "REFERENCE", "eq", "Harbour Clinic", ["WO-00091"]],
  ["ZAVAZ__Company__c", "REFERENCE", "ne", "harbour clinic", ["WO-00090", "WO-00092"]],
  ["ZAVAZ__Company__c", "", "eq", "Harbour Clinic", ["WO-00091"]],
  ["Name", "STRING", "equals", "WO-00091", ["WO-00090", "WO-00091", "WO-00092"]], // it can't compare like this
  ["OwnerId", "REFERENCE", "eq", "KLOR.CurrentUser", []],
  ["CreatedDate", "DATETIME", "gt", "klor.today", []],
  ["CreatedDate", "DATETIME", "lt", "Tomorrow", ["WO-00090", "WO-00091", "WO-00092"]],
  ["CreatedDate", "DATETIME", "gt", "now", []],
])("finds what a device would find: %s %s %s %s", async (field, type, operator, operand, expected) => {
  expect(await find(field, type, operator, operand)).toEqual(expected);
});

it("finds one choice among several that were made", () => {
  const machines = findObject("ZAVAZ__Installed_Product__c")!;
  const options = machines.field("ZAVAZ__Options__c")!;
  const found = (operator: string) => {
    // The operand separates choices with commas, the record with semicolons. Heating;Cooling has
    // one of the two wanted choices, which is enough for "in" and rules it out for "notin".
    const condition = conditionFor(options.name, options, operator, "Cooling, Remote access");
    return runQuery(crm, `SELECT Id FROM ${machines.name} WHERE ${condition}`).records.map(
      (each) => each[options.name],
    );
  };
  expect(found("in")).toEqual(["Heating;Cooling"]);
  expect(found("notin")).not.toContain("Heating;Cooling");
});

it("joins criteria by their numbers, of which some may be left out", async () => {
  await find("Name", "STRING", "isnotnull", "");
  const searched = crm.find(OBJECT)!;
  records.of("ZAVAZ__Tarvonel_Processes__c").put({ ...searched, ZAVAZ__Parent_Object_Criteria__c: "1 AND NOT 3" });
  // The formula counts by sequence, not by position among the rows: number 3 lands at index 2,
  // whether or not there is a number 2.
  const third = {
    Id: "a2F000000009998AAA",
    ZAVAZ__Operator__c: "eq",
    ZAVAZ__Operand__c: "WO-00091",
    ZAVAZ__Sequence__c: 3,
  };
  const ofName = { ...criterion, ZAVAZ__Field_Name__c: "Name", ZAVAZ__Display_Type__c: "STRING" };
  fields.put({ ...ofName, ...third });
  // this condition has to hold, too
  fields.put({ ...ofName, ...third, Id: "a2F000000009997AAA", ZAVAZ__Operator__c: "isnotnull" });
  expect((await lookFor("WO-0009")).map(({ value }) => value)).toEqual(["a0W000000000090EAA", "a0W000000000092EAA"]);
});

it("looks for names that are two lookups away, and for numbers", async () => {
  await find("Name", "STRING", "isnotnull", "");
  const [first, second] = crm
    .all("ZAVAZ__Tarvonel_Config_Data__c")
    .filter(
      (row) => row["ZAVAZ__Expression_Rule__c"] === OBJECT && row["ZAVAZ__Search_Object_Field_Type__c"] === "Search",
    );
  const number = { ZAVAZ__Field_Name__c: "ZAVAZ__Visit_Count__c", ZAVAZ__Display_Type__c: "DOUBLE" };
  fields.put({ ...first!, ...number });
  const owner = { ZAVAZ__Object_Name2__c: "Account", ZAVAZ__Field_Name__c: "OwnerId", ZAVAZ__Object_Name__c: "User" };
  // The path becomes ZAVAZ__Company__r.Owner.Name: from the order to its account, then to the
  // owner, then to that user's name.
  const ownerOfCustomer = { ...second!, ...owner, ZAVAZ__Lookup_Field_API_Name__c: "ZAVAZ__Company__r" };
  fields.put(ownerOfCustomer);
  // Search rows only decide what matches. The field has to be a Result row, too, for its text to
  // appear in the answer.
  fields.put({ ...ownerOfCustomer, Id: "a2F000000009999AAA", ZAVAZ__Search_Object_Field_Type__c: "Result" });
  // Takes the id of the extra criterion from the test before, and so replaces it.
  fields.put({ ...ownerOfCustomer, Id: "a2F000000009997AAA", ZAVAZ__Field_Name__c: "Gone__c" }); // this row is ignored
  const [found] = await lookFor("lund");
  expect(found!.valueMap).toContainEqual(expect.objectContaining({ key: "OwnerId", value: "Erik Lund" }));
  const visited = crm.all("ZAVAZ__Service_Order__c")[0]!;
  crm.update(visited.Id, { ZAVAZ__Visit_Count__c: 77 });
  expect((await lookFor("77")).map(({ value }) => value)).toEqual([visited.Id]);
});
