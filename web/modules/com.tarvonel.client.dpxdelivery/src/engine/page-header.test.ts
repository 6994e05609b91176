/*
 * Opens demonstration pages to check how a header sorts its save events, and that computed
 * properties of headers and fields can be overwritten.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { openDemonstrationPage } from "../testing/demonstration-page.ts";

it("knows which events run here, and tells saves which ones the server has to run", async () => {
  const event = (Id: string, type: string | null, callType = "") => ({
    Id,
    ZAVAZ__Event_Type__c: type,
    ZAVAZ__Event_Call_Type__c: callType,
  });
  const { header } = await openDemonstrationPage("WO_EDIT", (page) => {
    page.header.pageEvents = [
      event("1", "Before Save/Insert"),
      event("2", null, "JAVASCRIPT"),
      event("3", "Before Save/Update", "JAVASCRIPT"),
    ];
  });
  // Events 1 and 3 would both be shortened to "Before Save", and `find` takes the first, so
  // getting 3 shows that event 1 was dropped.
  expect(header.getPageEventInfoFor("Before Save")?.eventId).toBe("3");
  expect(header.getData().pageEvents[0]).toHaveProperty("ZAVAZ__Event_Call_Type__c", "WEBSERVICE");
});

it("lets other modules set what it and its fields find out by themselves", async () => {
  const { header } = await openDemonstrationPage("WO_EDIT");
  const city = header.getFieldInfo("ZAVAZ__City__c")!;
  expect([header.hideQuickSave, city.required]).toEqual([false, false]);
  // `hideQuickSave` is a getter without a setter, so this assignment would throw if the class
  // weren't passed to `assignable`.
  Object.assign(header, { hideQuickSave: true });
  Object.assign(city, { required: true });
  expect([header.hideQuickSave, city.required]).toEqual([true, true]);
});
