import { afterEach, beforeAll, expect, it } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AbstractApplication, type Event } from "#lib/api";
import { Service } from "#lib/core";
import { KLOR, packageName } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { clearScreen, prepareToolkit } from "#toolkit/testing/page";
import { viewport } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { RecordFieldOptions } from "../record/record-field.ts";
import { ReferenceField } from "./reference-field.ts";

/**
 * Has the form of an id made on the device, for which the field shows the id itself when the name
 * is empty.
 */
const NEW = "01t_local_1_1";
const [PLACE, CUSTOMER] = [objectOf("LOCATION"), packageName("Account__c")];
/**
 * The pump has no column for the device type, so that field is missing from its companions,
 * whereas the empty brand is kept as an empty string.
 */
const PRODUCTS = [
  { Id: "pump", Name: "Pump", CategoryId__c__id: "water", Brand2__c__id: "" },
  { Id: NEW, Name: "" },
];

beforeAll(() => {
  prepareToolkit();
  const idle = { blockUI() {}, unblockUI() {} };
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), idle);
  class Sync {
    getSObjectInfo = async () => ({
      label: "Record",
      fields: ["Name", CUSTOMER].map((name) => ({ name, label: name })),
    });
  }
  KLOR.Package("testing").Class("Sync", Sync);
  KLOR.getClient().registerService(
    new Service(undefined as never, "com.tarvonel.client.asterwell.sync", "testing.Sync"),
  );
  EventBus.getInstance().bind("ASTERWELL.GET_RECORDS", ({ data }: Event) => {
    // Some requests come with a responder and others carry a handler of their own. The request
    // must stand first in this pattern, because the default for the responder reads it.
    const { request, responder = { result: request.handler } } = data as {
      request: { id?: string; objectName: string; doQueryQDL?: boolean; handler(rows: object[]): void };
      responder?: { result(rows: object[]): void };
    };
    const { id, objectName, doQueryQDL } = request;
    if (objectName === PLACE) {
      // Both places have the same name and differ only in their customer, whose value is also used
      // as the id.
      const farms = ["North Farm", "South Farm"].map((farm) => ({ Id: farm, Name: "Stable 1", [CUSTOMER]: farm }));
      return responder.result(farms.filter(({ Id }) => !id || id === Id));
    }
    // The field asks for the product first and for the stored name second, so "Press" wins over
    // "Old Press" only if that order is kept.
    if (id === "press") return responder.result([{ Id: id, Name: objectName === "Product2" ? "Press" : "Old Press" }]);
    const isAsked = objectName === "Product2" && doQueryQDL; // only Ferrodesk has the products
    // Without an id all products are returned, as the search needs. With one, only its own row is.
    responder.result(PRODUCTS.filter(({ Id }) => isAsked && (id ?? Id) === Id));
  });
});
afterEach(clearScreen);

function showField(value: string, object = "Product2"): ReferenceField {
  const describe = { name: "Product__c", label: "Product", referenceTo: [object] };
  // An empty metamodel still counts as present, so the field picks its search columns by the kind
  // of record.
  const settings: RecordFieldOptions = { describe, meta: {} as Metamodel, label: "Product" };
  const field = ReferenceField.create(settings);
  field.showStored(value, "machine");
  return viewport().add<ReferenceField>(field);
}
/**
 * The callback runs when the row is visible but not yet clicked, which is the moment to change the
 * record behind an open dialog.
 */
const choose = async (name: string, meanwhile?: () => void) => {
  await userEvent.click(page.getByLabelText("Product", { exact: true }));
  const row = page.getByRole("row", { name });
  await expect.element(row).toBeVisible();
  meanwhile?.();
  await userEvent.click(row);
};

it("takes over what a machine has from its product, and shows a record without a name by its id", async () => {
  const field = showField(NEW);
  const input = page.getByLabelText("Product", { exact: true });
  await expect.element(input).toHaveValue(NEW);
  await choose("Pump");
  await expect.element(input).toHaveValue("Pump");
  expect([field.getStored(), field.getCompanions()]).toEqual(["pump", { Category__c: "water", Brand2__c: "" }]);
});

it("shows a record by the name that it has now", async () => {
  showField("press");
  await expect.element(page.getByLabelText("Product", { exact: true })).toHaveValue("Press");
});

it("takes a choice for a new record whose page hasn't heard yet of the id that a sync has given it", async () => {
  const field = showField("");
  field.showStored("", "a0I_local_1_1");
  // The field keeps the local id. Its check after the choice compares current ids, so both sides
  // still agree.
  addOpenRecordRemoteId("a0I_local_1_1", "a0I1");
  await choose("Pump");
  await expect.poll(() => field.getStored()).toBe("pump");
});

it("gives no other record what was chosen for the one before", async () => {
  const field = showField(NEW);
  await choose("Pump", () => field.showStored("", "another machine"));
  // Waits until the choice has been made. Otherwise the value could be checked while it is still
  // empty simply because nothing has happened yet.
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(field.getStored()).toBe("");
});

it("says whose the places are among which one chooses", async () => {
  const field = showField("", PLACE);
  // The row's name is made up of its cells, so this matches only if the customer is shown beside
  // the place's name.
  await choose("Stable 1 South Farm");
  await expect.poll(() => field.getStored()).toBe("South Farm");
});
