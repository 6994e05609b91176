/*
 * Checks in a browser that a line section shows a notice if its layout names a parent field that
 * the described object doesn't have. For this, openParts builds a page model from a small layout
 * and an engine with prepared answers. The test then draws the page's first line section by
 * itself, expands it and counts the notices.
 */
import { afterEach, expect, it } from "vitest";
import { page as screen } from "vitest/browser";
import { KLOR } from "#lib/utils";
import { DPXPageMetaModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { AnsweredEngine } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/answered-engine";
import { loadModules } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/modules";
import type {
  PageLayoutDocument,
  TransactionDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { clearScreen, prepareToolkit } from "#modules/com.tarvonel.client.ui.components.touch/src/testing/page";
import { type Component, create, viewport } from "#toolkit/toolkit";
import "../module.ts";

afterEach(clearScreen);

/** A page with parts, which belong to the order in their field "Order". */
async function openParts(parentField: string): Promise<DPXPageMetaModel> {
  KLOR.getLoggingService().setTargetSettings({});
  KLOR.OrgNamespace = "ZAVAZ";
  loadModules();
  const engine = new AnsweredEngine();
  // "Order" is the only field described, so the parent field "Order" is found and "Ordr" is not.
  // The two cases differ in nothing else.
  const describe = { fields: [{ name: "Order" }] } as TransactionDescribe;
  engine.answer("DPXDELIVERY.DESCRIBE_OBJECT", () => describe);
  engine.answer("DPXDELIVERY.GET_RECORD_TYPES", () => []);
  const DetailLayout: object = { ZAVAZ__Name__c: "Parts", ZAVAZ__Object_Name__c: "Line" };
  const header = { hdrLayoutId: "HL", headerLayout: {}, pageEvents: [], buttons: [], sections: [] };
  // The parent field is stored under the key "PARTS", which is also the dtlLayoutId of the page's
  // only detail.
  const layout: PageLayoutDocument = {
    response: { dpxProcessType: "STANDALONE EDIT", stringMap: [{ key: "PARTS", value: parentField }] },
    processTitle: "Edit",
    page: { header, details: [{ dtlLayoutId: "PARTS", DetailLayout, fields: [] }] },
  };
  const page = new DPXPageMetaModel(layout, {}, engine);
  await page.initialize();
  return page;
}

it.each([
  ["Order", 0],
  ["Ordr", 1],
])("says that parts can't be shown which the office ties to their order by the field %s", async (field, notices) => {
  const [sectionModel] = (await openParts(field)).lineSections;
  prepareToolkit();
  viewport().add(create<Component>("dpx.delivery.editlineitems", { sectionModel }));
  // A collapsed section draws no items. Without this click the case "Ordr" would fail, and the
  // case "Order" would pass without proving anything.
  await screen.getByRole("button", { name: "Parts (0)" }).click();
  // If nothing matches, elements() gives an empty list instead of failing, which the case with 0
  // notices needs.
  expect(screen.getByText("This can't be shown until the office changes it: Parts").elements()).toHaveLength(notices);
});
