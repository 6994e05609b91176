/*
 * Opens a demonstration page and plays the technician with plain objects: a binding's setter
 * writes a shown value into the object, and its getter hands back what the object holds. `setData`
 * with `true` fills the editors bound by then, a test changes one of them, and `readBindings`
 * carries the input into the records. The results are checked through `getRawValues`, except in
 * the last test, which passes lines straight to `updateRecords`.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { knownRow, rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { openDemonstrationPage } from "../testing/demonstration-page.ts";
import type { DPXPageField } from "./fields/page-field.ts";
import { fieldNameOf } from "./layout-fields.ts";
import type { DPXPageSection } from "./page-section.ts";

const CITY = "ZAVAZ__City__c";

it("takes over what was typed and nothing else, also where a field stands twice", async () => {
  const { root, header } = await openDemonstrationPage("WO_EDIT", ({ header: { sections = [] } }) => {
    const fields = sections.flatMap((section) => section.fields);
    // The same field now stands in the last section as well, so two editors share one path and the
    // untouched one still holds the old city when the bindings are read.
    sections.at(-1)!.fields.push(fields.find((field) => fieldNameOf(field) === CITY)!);
  });
  const values: Record<string, unknown>[] = [];
  for (const section of header.getChildNode("sections") as DPXPageSection[]) {
    for (const field of section.getChildNode("fields") as DPXPageField[]) {
      const editor: Record<string, unknown> = {};
      const show = (value: unknown) => {
        editor[field.fieldName] = typeof value === "string" ? value.replaceAll("\r\n", "\n") : value; // as text areas do
      };
      field.createBinding(show, () => editor[field.fieldName]);
      values.push(editor);
    }
  }
  const record = { Id: "a0W1", [CITY]: "Kiel", ZAVAZ__Problem_Description__c: "It leaks.\r\nPlease call first." };
  // The model writes into this copy, so `record` keeps the loaded values for the comparison below.
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo: { ...record } } });
  root.getDataModel().setData(data, true);
  // The empty string stands for a cleared field, which must be stored as a change too.
  for (const city of ["Plön", ""]) {
    values.find((editor) => CITY in editor)![CITY] = city;
    root.getDataModel().readBindings();
    // The description must still contain "\r\n" although its editor holds "\n": a value that
    // differs just by the editor's line breaks must not be written back.
    expect(data.getRawValues()).toMatchObject({ ...record, [CITY]: city });
  }
});

it.each<[string, (editors: Record<"own" | "other", unknown>) => void, string]>([
  ["the page's own editor", (editors) => Object.assign(editors, { own: "Plön" }), "Plön"],
  ["one that another module has added", (editors) => Object.assign(editors, { other: "Plön" }), "Plön"],
  ["neither", () => {}, "Kiel"],
])("takes over what was typed in %s, also after the page has shown its record anew", async (_, type, stored) => {
  const { root, header } = await openDemonstrationPage("WO_EDIT");
  const field = header.getFieldInfo(CITY)!;
  const editors: Record<"own" | "other", unknown> = { own: "", other: "" };
  for (const name of ["own", "other"] as const) {
    const show = (value: unknown) => {
      editors[name] = value;
    };
    field.createBinding(show, () => editors[name], {});
  }
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo: { Id: "a0W1", [CITY]: "Kiel" } } });
  root.getDataModel().setData(data, true);
  type(editors);
  // Shows the record while the input is not yet stored. Without `true`, "Kiel" could replace the
  // typed "Plön" before it is read.
  root.getDataModel().executeBinding(true);
  root.getDataModel().readBindings(true);
  // Brings the other editor up to date: with "Plön" typed in one, both must now show it.
  root.getDataModel().executeBinding(true);
  expect([data.getRawValues()[CITY], editors]).toEqual([stored, { own: stored, other: stored }]);
});

it("stores what another module works out for a field, also over an earlier value", async () => {
  const { root } = await openDemonstrationPage("WO_EDIT");
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo: { Id: "a0W1", [CITY]: "Kiel" } } });
  root.getDataModel().setData(data, true);
  // Bound after `setData`, so loading has not passed "Kiel" to this editor.
  root.getDataModel().createBinding(
    CITY,
    () => {},
    () => "Worked out",
  );
  root.getDataModel().readBindings();
  root.getDataModel().readBindings(); // as after a lookup
  expect(data.getRawValues()[CITY]).toBe("Worked out");
});

it("still knows what was saved of a new line when its grid hands it back as it was added", async () => {
  const { root } = await openDemonstrationPage("WO_EDIT");
  const attributes = { type: "ZAVAZ__Service_Order_Line__c" };
  const line = { Id: "a0L1", attributes: { ...attributes } };
  rememberRow(line, { Id: "a0L1", Name: "Belt" });
  // The line is found by its id and takes over the name, but `attributes` is skipped, so the line
  // keeps its own object rather than the grid's.
  root.getDataModel().updateRecords({ lines: [line] }, { lines: [{ Id: "a0L1", attributes, Name: "Belt, long" }] });
  expect(line).toMatchObject({ Name: "Belt, long" });
  expect(knownRow(line)).toMatchObject({ Name: "Belt" });
});
