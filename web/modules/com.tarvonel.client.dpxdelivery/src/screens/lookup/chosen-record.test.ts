/*
 * Checks which column `chosenRecordOf` takes for the value of `Id__key` when the field is set to
 * show Email.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type { DPXPageReferenceField } from "../../engine.ts";
import { openDemonstrationPage } from "../../testing/demonstration-page.ts";
import { chosenRecordOf } from "./chosen-record.ts";

it("calls a record by its name where the column is empty that the field shows", async () => {
  const page = await openDemonstrationPage("WO_EDIT", ({ header }) => {
    const [, contact] = header.sections[1]!.fields;
    Object.assign(contact!.fieldDetail, { ZAVAZ__Related_Object_Name_Field__c: "Email" });
  });
  const contact = page.header.getFieldInfo("ZAVAZ__Contact__c") as DPXPageReferenceField;
  const shown = ["ben@dairy.example", ""].map(
    (Email) => chosenRecordOf({ Id: "1", Name: "Ben", Email }, contact).Id__key.value,
  );
  // An empty Email is falsy, so the search through the columns goes on until it finds Ben in Name.
  expect(shown).toEqual(["ben@dairy.example", "Ben"]);
});
