/*
 * Checks the text that a field shows in a grid line for a pair of stored key and text. Each case
 * gives a field of the demonstration page another type, opens the page and compares the result of
 * display().
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { fullId } from "#org/crm/ids";
import { openDemonstrationPage } from "../../testing/demonstration-page.ts";
import type { DPXPagePicklistField } from "./picklist-field.ts";

// "Rental" isn't among the choices: a picklist shows it unchanged, but a multipicklist leaves it
// out.
it.each([
  ["a choice", "Order_Type__c", "picklist", "Repair", "Repair", "Repair work"],
  ["a choice that there is no more", "Order_Type__c", "picklist", "Rental", "Rental", "Rental"],
  ["several choices", "Order_Type__c", "multipicklist", "Repair;Rental;Installation", "", "Repair work;Installation"],
  ["a record type", "RecordTypeId", "picklist", fullId("012#2"), "", "New installation"],
  ["a reference", "Company__c", "reference", "001", "Acme", "Acme"],
  ["a text", "City__c", "string", '<b> & "c"', '<b> & "c"', '<b> & "c"'],
  ["what a snippet has changed", "Estimated_Total__c", "currency", 80, "50", 80],
])("shows %s in a line", async (_, name, type, key, value, shown) => {
  const fieldName = name === "RecordTypeId" ? name : `ZAVAZ__${name}`;
  // The type has to change before the page is built, because createField() picks the class by it.
  const { header } = await openDemonstrationPage("WO_EDIT", (page) => {
    const fields = page.header.sections.flatMap((section) => section.fields);
    const details = fields.map(({ fieldDetail }) => fieldDetail as Record<string, unknown>);
    details.find((detail) => detail["ZAVAZ__Field_API_Name__c"] === fieldName)!["ZAVAZ__DataType__c"] = type;
  });
  const field = header.getFieldInfo(fieldName) as DPXPagePicklistField;
  // With key 80 and text "50" the result is 80, as the key counts.
  expect(field.display({ key, value })).toBe(shown);
  // grids also pass the label that they already show
  if (type.endsWith("picklist")) expect(field.getPicklistEntryLabelFor(shown) || shown).toBe(shown);
});
