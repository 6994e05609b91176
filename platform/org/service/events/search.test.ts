import { expect, it } from "vitest";
import { Crm } from "#org/crm/crm";
import type { Call } from "#org/service/sync-event";
import { createState } from "#org/state";
import { search } from "./search.ts";

const OBJECT = "a2P000000000111EAA";
const { records } = createState(1);
const crm = new Crm(records, records.find("005000000000001AAA")!);
const fields = records.of("ZAVAZ__Tarvonel_Config_Data__c");
const criterion = crm.all("ZAVAZ__Tarvonel_Config_Data__c").find((row) => row["ZAVAZ__Operator__c"])!;

async function find(field: string, type: string, operator: string, operand: string): Promise<string[]> {
  fields.put({
    ...criterion,
    ZAVAZ__Field_Name__c: field,
    ZAVAZ__Display_Type__c: type,
    ZAVAZ__Object_Name__c: type === "REFERENCE" ? "Account" : null,
    ZAVAZ__Operator__c: operator,
    ZAVAZ__Operand__c: operand,
  });
  const valueMap = [
    { key: "ObjectId", value: OBJECT },
    { key: "KeyWord", value: "WO-0009" },
    { key: "SEARCH_OPERATOR", value: "Contains" },
  ];
  const found = await search({ request: { valueMap }, crm } as unknown as Call);
  return found.valueMap!.map((record) => String(record.valueMap![0]!.value));
}

it.each([
  ["ZAVAZ__Company__c", "REFERENCE", "eq", "Harbour Clinic", ["WO-00091"]],
  ["ZAVAZ__Company__c", "REFERENCE", "ne", "harbour clinic", ["WO-00090", "WO-00092"]],
  ["OwnerId", "REFERENCE", "eq", "KLOR.CurrentUser", []],
  ["CreatedDate", "DATETIME", "gt", "klor.today", []],
  ["CreatedDate", "DATETIME", "lt", "Tomorrow", ["WO-00090", "WO-00091", "WO-00092"]],
  ["CreatedDate", "DATETIME", "gt", "now", []],
])("finds what a device would find: %s %s %s %s", async (field, type, operator, operand, expected) => {
  expect(await find(field, type, operator, operand)).toEqual(expected);
});
