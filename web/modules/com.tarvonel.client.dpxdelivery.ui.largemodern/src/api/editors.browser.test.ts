/*
 * Tests the field editors of a page in a real browser. Each test describes fields and a record,
 * lets `showPage` build the page, and then works the editors with mouse and keyboard or changes
 * the data beneath them. The results are read from the editors and from the page's data:
 * `executeBinding` brings the record's values to the editors, and `readBindings` takes the input
 * back and returns the errors. Choices carry labels that differ from their values, so that an
 * expectation tells which of the two it got.
 */
import { afterEach, expect, it, vi } from "vitest";
import { page as screen, userEvent } from "vitest/browser";
import { KLOR } from "#lib/utils";
import type { ConcreteConsoleApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { Validation } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { storedValue } from "#modules/com.tarvonel.client.dpxdelivery/src/engine/values";
import type { FieldEditor } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/field-taps";
import type { FieldGroup } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { EventRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { type Field, viewport } from "#toolkit/toolkit";
import { TextView } from "../editview/text-view.ts";
import { type FieldOnPage, showPage } from "../testing/page-on-screen.ts";

// The tests use the same field ids again and search the whole document, so a page left over from
// one test could answer for the next.
afterEach(clearScreen);

type Page = Awaited<ReturnType<typeof showPage>>["page"];

/**
 * The assertion only quiets the compiler: a field without an editor gives undefined, which the
 * first test relies on.
 */
const editor = (page: Page, name: string) =>
  page.down<FieldEditor & { getReadOnlyValue(): unknown }>(`#field_${name}`)!;
/**
 * `choices("A")` gives the value "A" with the label "A.", so a label can't pass for a value
 * unnoticed.
 */
const choices = (...values: string[]) => values.map((value) => ({ value, label: `${value}.` }));

/**
 * Opens the list of a field and clicks the option with exactly this label, so it takes "Check."
 * and not "Check".
 */
async function choose(field: FieldEditor, label: string): Promise<void> {
  await userEvent.keyboard("{Shift}"); // technicians take longer: two quick taps would count as one
  await userEvent.click(field.focusElement);
  // The list may take a moment to appear, and options of other lists may still be in the document,
  // hence the wait and the check that the option is visible.
  const option = await vi.waitUntil(() =>
    [...document.querySelectorAll<HTMLElement>("[role=option]")].find(
      (each) => each.checkVisibility() && each.textContent?.trim() === label,
    ),
  );
  await userEvent.click(option);
}

it("makes the editor that fits the type and the length of a field", async () => {
  // The lengths lie on both sides of each limit: 34 is the last for one line, 35 to 250 get a text
  // area, and 251 gets the extended one. For E the length outweighs the type, and F shows that an
  // unknown type falls back to text.
  const fields: [FieldOnPage, string][] = [
    [{ name: "A", length: 34 }, "dpx.field.text"],
    [{ name: "B", length: 35 }, "dpx.field.textarea"],
    [{ name: "C", length: 250 }, "dpx.field.textarea"],
    [{ name: "D", length: 251 }, "dpx.field.textareaextended"],
    [{ name: "E", length: 20, dataType: "textarea" }, "dpx.field.text"],
    [{ name: "F", dataType: "hologram" }, "dpx.field.text"],
    [{ name: "G", dataType: "multipicklist" }, "dpx.field.multipicklist"],
  ];
  const { page } = await showPage({
    fields: [{ name: "Secret", accessible: false }, ...fields.map(([field]) => field)],
  });
  // A field the technician may not access gets no editor at all, not even a closed one.
  expect(editor(page, "Secret")).toBeUndefined();
  expect(fields.map(([{ name }]) => editor(page, name).xtype)).toEqual(fields.map(([, type]) => type));
});

it("puts labels where the configuration wants them, and in its style", async () => {
  const [client, fields] = [KLOR.getClient(), [{ name: "A" }]];
  // Shows a new page on each call, so that it is built with the parameters that are set by then.
  const labelOf = async () => {
    const { element } = editor((await showPage({ fields })).page, "A");
    return [element.dataset["label"], element.querySelector("label")!.style.fontWeight];
  };
  expect(await labelOf()).toEqual(["top", ""]);
  client.addApplicationParameter("klor-dpx-section-label-align", "left");
  client.addApplicationParameter("klor-dpx-section-label-style", "font-weight:normal");
  expect(await labelOf()).toEqual(["left", "normal"]);
  // The client is shared by the tests, so the parameters are emptied again for those that follow.
  for (const name of ["align", "style"]) client.addApplicationParameter(`klor-dpx-section-label-${name}`, "");
});

it("offers what goes with another field, and brings a choice back when it is possible again", async () => {
  // The value lists positions among the choices of Purpose: "0;1" lets Repair go with Leak and
  // Noise, "1;2" lets Check go with Noise and Yearly.
  const dependent = (value: string) => [{ fieldAPIName: "Purpose", value }];
  const types = choices("Repair", "Check").map((choice, at) => ({
    ...choice,
    dependendPicklist: dependent(["0;1", "1;2"][at]!),
  }));
  const { page, data } = await showPage({
    fields: [
      { name: "Type", dataType: "picklist", picklistValues: types },
      {
        name: "Purpose",
        dataType: "picklist",
        picklistValues: choices("Leak", "Noise", "Yearly"),
        dependentPicklist: true,
        controllerName: "Type",
      },
    ],
    record: { Type: "Repair", Purpose: "Leak" },
  });
  const [type, purpose] = [editor(page, "Type"), editor(page, "Purpose")];
  // Reads what the page holds, not what the editor displays, so the test also notices when only
  // the display changes.
  const held = () => (data.getHeldValue("Purpose") as { key: string }).key;
  expect(held()).toBe("Leak");
  await choose(type, "Check.");
  // Leak is at position 0, which Check lacks, so the choice is emptied. The field stays open,
  // because Noise and Yearly are left.
  expect([held(), purpose.getDisabled()]).toEqual(["", false]);
  await choose(type, "Repair.");
  expect(held()).toBe("Leak");
  await choose(purpose, "Noise.");
  await choose(type, "Check.");
  // Noise is at position 1, which both types have, so this change of type keeps it.
  expect(held()).toBe("Noise");
  await choose(type, "--None--");
  // Without a type there is nothing to choose from, so the field is closed.
  expect(purpose.getDisabled()).toBe(true);
});

it("offers what goes with a new record type, but empties no closed field, also where a field depends on others that no page shows", async () => {
  // Every choice made here allows positions 0 and 1 of Detail, so the controlling fields rule
  // nothing out and only the record type narrows the list.
  const dependsOn = (controllerName: string, name: string) => ({
    name,
    dataType: "picklist",
    dependentPicklist: true,
    controllerName,
    picklistValues: choices("A", "B").map((choice) => ({
      ...choice,
      dependendPicklist: [{ fieldAPIName: "Detail", value: "0;1" }],
    })),
  });
  // A record type names the allowed choices by position as well: "0" is A and "1" is B, for Detail
  // and Closed alike.
  const allows = (position: string) =>
    ["Detail", "Closed"].map((picklistName) => ({ picklistName, picklistValues: [{ value: position }] }));
  // Detail depends on Area, which is described only among the fields of the lines, and Area on
  // Category, which is described nowhere. Neither has an editor on the page that could be asked
  // for its value.
  const { page } = await showPage({
    fields: [
      { name: "RecordTypeId", dataType: "reference" },
      dependsOn("Area", "Detail"),
      { name: "Closed", dataType: "picklist", picklistValues: choices("A", "B"), updateable: false },
    ],
    lines: { fields: [dependsOn("Category", "Area")], records: [] }, // described, but not on the page
    record: { RecordTypeId: "012F", Area: "A", Detail: "A", Closed: "A" },
    recordTypes: [
      { recordTypeId: "012F", name: "Field", picklistsForRecordType: allows("0") },
      { recordTypeId: "012D", name: "Depot", picklistsForRecordType: allows("1") },
    ],
  });
  await choose(editor(page, "RecordTypeId"), "Depot");
  await choose(editor(page, "Detail"), "B.");
  // Depot allows only B. Detail could be set to it, while Closed keeps A, since nobody could
  // choose a new value in a field that can't be updated.
  expect(["Detail", "Closed"].map((name) => editor(page, name).getValue())).toEqual(["B", "A"]);
});

it("shows in both places of a field what is chosen in the second, also to the field that depends on it", async () => {
  // Both types allow position 1 only, so Yearly can be chosen as soon as Purpose hears of any
  // type.
  const dependendPicklist = [{ fieldAPIName: "Purpose", value: "1" }];
  const picklistValues = choices("Repair", "Check").map((choice) => ({ ...choice, dependendPicklist }));
  const type = { name: "Type", dataType: "picklist", picklistValues, nillable: false };
  const [dependentPicklist, controllerName] = [true, "Type"];
  const purposes = choices("Leak", "Yearly");
  const { page, data } = await showPage({
    fields: [
      type,
      { name: "Purpose", dataType: "picklist", picklistValues: purposes, dependentPicklist, controllerName },
      type,
    ],
  });
  // The field is on the page twice, so both editors have the same id and are told apart by their
  // order.
  const [first, second] = page.query<FieldEditor>("#field_Type");
  await choose(second!, "Check.");
  // Type is required. Had the first editor stayed empty, it could report an error or overwrite the
  // choice when the page is read.
  expect([first!.getValue(), data.readBindings(true).errors]).toEqual(["Check", []]);
  await choose(editor(page, "Purpose"), "Yearly.");
  await choose(first!, "Repair.");
  // The same has to work the other way round, from the first place to the second.
  expect(second!.getValue()).toBe("Repair");
});

it("lets the technician choose what goes with an empty check box, and all where there are no record types", async () => {
  // Billing goes with the value "false". The record has no value for Checked, so the test passes
  // only if an empty check box counts as false.
  const dependendPicklist = [{ fieldAPIName: "Billing", value: "0" }];
  const [dependentPicklist, controllerName] = [true, "Checked"];
  const { page } = await showPage({
    fields: [
      { name: "RecordTypeId", dataType: "reference" },
      { name: "Checked", dataType: "boolean", picklistValues: [{ value: "false", label: "false", dependendPicklist }] },
      { name: "Billing", dataType: "picklist", picklistValues: choices("To pay"), dependentPicklist, controllerName },
      { name: "Status", dataType: "picklist", picklistValues: choices("Open") },
    ],
  });
  // Billing is open because of the unticked box. Status is open because a page without record
  // types has none that could restrict its choices.
  expect(["Billing", "Status"].map((name) => editor(page, name).getDisabled())).toEqual([false, false]);
});

it.each(["VIEW RECORD", "STANDALONE EDIT"] as const)(
  "names a record's type in a %s, though nobody here can choose it",
  async (type) => {
    // Only Field can be chosen here, whereas the record is of the type Depot, which is found in
    // `recordTypeInfos` alone.
    const recordTypes = [{ recordTypeId: "012F", name: "Field" }];
    const { page } = await showPage({
      fields: [{ name: "RecordTypeId", dataType: "reference" }],
      record: { RecordTypeId: "012D" },
      recordTypes,
      recordTypeInfos: [...recordTypes, { recordTypeId: "012D", name: "Depot" }],
      type,
    });
    const { focusElement, element } = editor(page, "RecordTypeId");
    // The name is in the input's value where the page can be edited, and in the element's text
    // where it is only viewed.
    expect((focusElement as HTMLInputElement).value || element.textContent).toContain("Depot");
  },
);

it("takes no value for changed that it only writes in another way", async () => {
  // Most of these values would be easy to alter just by showing them: Skills is not in the order
  // of the list and has a value the list lacks, Start has seconds, Status is no longer offered,
  // and Note is null rather than empty.
  const { page, data } = await showPage({
    fields: [
      { name: "Skills", dataType: "multipicklist", picklistValues: choices("A", "B", "C") },
      { name: "Phone", dataType: "phone" },
      { name: "Price", dataType: "currency", precision: 18, scale: 2 },
      { name: "Due", dataType: "date" },
      { name: "Start", dataType: "datetime" },
      { name: "Status", dataType: "picklist", picklistValues: choices("Open") },
      { name: "Note" },
    ],
    record: {
      Skills: "C;A;Old",
      Phone: "4315550111",
      Price: 12.5,
      Due: "2026-06-16",
      Start: "2026-06-16 08:00:30",
      Status: "Abandoned",
      Note: null,
    },
  });
  // Nothing has been touched yet, so any difference found here would come from the editors
  // themselves.
  expect(data.hasUnsavedInput()).toBe(false);
  // Values are displayed by their labels in the record's order; Old has no label and appears as it
  // is.
  expect((editor(page, "Skills").focusElement as HTMLInputElement).value).toBe("C.;A.;Old");
  await choose(editor(page, "Skills"), "B.");
  await userEvent.click(document.querySelector(".klor-multipick-apply-button")!);
  // The button's effect may arrive a little later, so the test asks repeatedly.
  await expect.poll(() => data.hasUnsavedInput()).toBe(true);
  data.executeBinding(true); // as after a code snippet
  data.getBindingHash()["RecordTypeId"]!.setValue(""); // a lookup has brought the one that the record has
  data.readBindings(true);
  const stored = ["Skills", "Phone", "Price", "Due", "Start", "Status"].map((name) =>
    storedValue(data.getReferenceValueFromPath(name)),
  );
  // Only Skills has changed: the offered values now follow the order of the list, and Old is kept
  // after them. Start still has its 30 seconds, and Price is still a number.
  expect(stored).toEqual(["A;B;C;Old", "4315550111", 12.5, "2026-06-16", "2026-06-16 08:00:30", "Abandoned"]);
});

it("leaves an open list as it is when the page reads its record anew, as after a sync", async () => {
  const { page, data } = await showPage({
    fields: [{ name: "Skills", dataType: "multipicklist", picklistValues: choices("A", "B", "C") }],
    record: { Skills: "C" },
  });
  await choose(editor(page, "Skills"), "A.");
  // Comes while A is ticked but not yet applied. The record still says C, so filling the list anew
  // would lose the tick.
  data.executeBinding();
  // Clicks the option directly, because `choose` would first click the field, whose list is
  // already open.
  await userEvent.click(screen.getByRole("option", { name: "B." }));
  await userEvent.click(document.querySelector(".klor-multipick-apply-button")!);
  // A was ticked before the record was read again, B after it, and C came from the record, so all
  // three must be there.
  await expect.poll(() => storedValue(data.getHeldValue("Skills"))).toBe("A;B;C");
});

it("puts nothing back that others change while its list or calendar is open", async () => {
  const { page, data } = await showPage({
    fields: [
      { name: "Skills", dataType: "multipicklist", picklistValues: choices("A", "B", "C") },
      { name: "Due", dataType: "date" },
    ],
    record: { Skills: "C", Due: "2026-01-31" },
  });
  // The button that confirms the list and the one that confirms the calendar, by field name.
  const confirm = { Skills: ".klor-multipick-apply-button", Due: ".klor-date-picker .x-main-button" };
  for (const [name, button] of Object.entries(confirm)) {
    editor(page, name).focus();
    await userEvent.keyboard("{Enter}");
    const isShown = () => document.querySelector(button)?.checkVisibility();
    await vi.waitUntil(isShown);
    // The value changes beneath the open dialog, which was opened with C or 2026-01-31. It is then
    // confirmed without anything having been chosen in it.
    data.setValueToPath(name, name === "Due" ? "2026-02-15" : "B");
    data.executeBinding(true);
    await userEvent.click(document.querySelector(button)!);
    // The next field is opened only after this dialog has closed, so that the two don't get in
    // each other's way.
    await vi.waitUntil(() => !isShown());
  }
  // Takes the editors' values into the record. An editor that had gone back to its old value would
  // overwrite the new one here.
  data.readBindings();
  expect(["Skills", "Due"].map((name) => storedValue(data.getReferenceValueFromPath(name)))).toEqual([
    "B",
    "2026-02-15",
  ]);
});

it("marks what can't be saved until it is mended, and leaves alone what nobody can change", async () => {
  // Status is required and missing, Mail has a domain without a dot, Phone has 24 characters for a
  // length of 20, and Opens has an hour no day has. Closes is fine. Number is required and empty
  // too, but can't be updated, so it must not keep the page from being saved.
  const { page, data } = await showPage({
    fields: [
      { name: "Status", label: "Status", dataType: "picklist", picklistValues: choices("Open"), nillable: false },
      { name: "Mail", label: "Mail", dataType: "email" },
      { name: "Phone", label: "Phone", dataType: "phone", length: 20 },
      { name: "Opens", label: "Opens", dataType: "time" },
      { name: "Closes", label: "Closes", dataType: "time" },
      { name: "Number", nillable: false, updateable: false },
    ],
    record: { Mail: "anna@dairy", Phone: "0431 5550111, after five", Opens: "25:00", Closes: "17:30" },
  });
  const errors = () => data.readBindings(true).errors.map(({ message }) => message);
  // Collects the labels of the marked fields in the order of the page, to compare them with the
  // errors.
  const marked = () => [...page.element.querySelectorAll(".x-invalid label")].map(({ textContent }) => textContent);
  expect(errors()).toEqual([
    "The field Status is required",
    "The field Mail is invalid",
    "The field Phone is invalid",
    "The field Opens is invalid: write it like 14:30",
  ]);
  expect(marked()).toEqual(["Status", "Mail", "Phone", "Opens"]);
  await choose(editor(page, "Status"), "Open.");
  await userEvent.fill(editor(page, "Mail").focusElement, "anna@dairy.example");
  await userEvent.fill(editor(page, "Phone").focusElement, "0431 5550111");
  await userEvent.fill(editor(page, "Opens").focusElement, "8:30 pm");
  expect(errors()).toEqual([]);
  // The record gets the time in 24 hours although it was typed with "pm": 8:30 pm is stored as
  // 20:30.
  expect(storedValue(data.getReferenceValueFromPath("Opens"))).toBe("20:30");
  await userEvent.tab();
  expect(marked()).toEqual([]);
  // Once the technician leaves the field, the editor also displays the time in the form in which
  // it is stored.
  expect(editor(page, "Opens").focusElement).toHaveProperty("value", "20:30");
});

it("takes dates from the keyboard, but none that no calendar has", async () => {
  const fields = [{ name: "Due", label: "Due", dataType: "date", nillable: false }];
  const { page, data } = await showPage({ fields, record: { Due: "2026-06-16" } });
  const input = editor(page, "Due").focusElement as HTMLInputElement;
  // Returns the errors along with what the record holds afterwards, since a rejected date must not
  // get into it.
  const save = async (typed: string) => {
    await userEvent.fill(input, typed);
    const errors = data.readBindings(true).errors.map(({ message }) => message);
    return [errors, storedValue(data.getReferenceValueFromPath("Due"))];
  };
  // June has 30 days. The date must be refused instead of rolling over to 1 July, and the record
  // keeps its former one. The pattern leaves the year of the example open.
  expect(await save("2009-6-31")).toEqual([
    [expect.stringMatching(/invalid: write it like \d{4}-12-31$/)],
    "2026-06-16",
  ]);
  // Unlike the call with `true`, this one also takes over what is invalid, so that a draft loses
  // no input.
  data.readBindings(); // for the draft
  data.executeBinding(true); // after a sync
  expect(input.value).toBe("2009-6-31");
  const draft = storedValue(data.getReferenceValueFromPath("Due"));
  const restored = await showPage({ fields, record: { Due: draft } }); // after a power cut
  expect(editor(restored.page, "Due").focusElement).toHaveProperty("value", "2009-6-31");
  // The restored page has the invalid date as its record's value and still objects to it.
  expect(restored.data.readBindings(true).errors.length).toBe(1);
  // Month and day may be typed with one digit and are stored with two.
  expect(await save("2009-6-3")).toEqual([[], "2009-06-03"]);
});

it("objects to a number that is too long, unless the record had it before", async () => {
  // Precision 5 with scale 2 leaves 5 - 2 = 3 digits before the point, so the record's own 1250.5
  // is already too long.
  const fields = [{ name: "Weight", label: "Weight", dataType: "double", precision: 5, scale: 2 }];
  const { page, data } = await showPage({ fields, record: { Id: "a1", Weight: 1250.5 } });
  const record = Object.assign(data.getData()!.getRawValues(), { attributes: {} });
  // Notes the row as it was read, by which 1250.5 can be recognized as a value the record had
  // before.
  rememberRow(record, { Id: "a1", Weight: 1250.5 });
  const input = editor(page, "Weight").focusElement as HTMLInputElement;
  const errors = () => data.readBindings(true).errors.map(({ message }) => message);
  const objection = "The field Weight is invalid: at most 3 digits before the point";
  expect([input.value, errors()]).toEqual(["1250.50", []]);
  await userEvent.fill(input, "1013");
  data.readBindings(); // for the draft
  data.executeBinding(true); // after a sync
  // 1013 has four digits before the point and did not come with the record. It is still displayed
  // as typed after the record has been shown again, so that it can be mended.
  expect([input.value, errors()]).toEqual(["1013", [objection]]);
  // Typing the former value again is allowed, even though the editor had displayed it as 1250.50.
  await userEvent.fill(input, "1250.5");
  expect(errors()).toEqual([]);
  data.setValueToPath("Weight", 98765); // as code snippets and lookups do
  data.executeBinding(true);
  // A value set by code gets the same objection as a typed one, and appears without added
  // decimals.
  expect([input.value, errors()]).toEqual(["98765", [objection]]);
});

it("requires a choice only where the value of another field leaves any", async () => {
  // Position 0 of Reason is Ill. Below, only Canceled gets this entry, and Open gets none.
  const reason = { fieldAPIName: "Reason", value: "0" };
  const { page, data } = await showPage({
    fields: [
      {
        name: "Status",
        dataType: "picklist",
        picklistValues: choices("Open", "Canceled").map((choice, at) => ({
          ...choice,
          dependendPicklist: at === 1 ? [reason] : [],
        })),
      },
      {
        name: "Reason",
        label: "Reason",
        dataType: "picklist",
        picklistValues: choices("Ill"),
        dependentPicklist: true,
        controllerName: "Status",
        nillable: false,
      },
    ],
    record: { Status: "Open" },
  });
  const errors = () => data.readBindings(true).errors.map(({ message }) => message);
  // Reason is required, but Open leaves nothing to choose, so an error would make the record
  // impossible to save.
  expect(errors()).toEqual([]);
  await choose(editor(page, "Status"), "Canceled.");
  // With Canceled there is a choice, so leaving Reason empty is now an error.
  expect(errors()).toEqual(["The field Reason is required"]);
});

it("runs the event of a check box when the technician ticks it, and not when the record is shown", async () => {
  const event = {
    Id: "E",
    ZAVAZ__Event_Type__c: "Field Change",
    ZAVAZ__Event_Call_Type__c: "JAVASCRIPT",
  } as EventRecord;
  const { page, engine } = await showPage({
    fields: [{ name: "Down", dataType: "boolean", fieldEvents: [event] }],
    record: { Down: true },
  });
  const invoke = vi.fn(() => undefined);
  // Has to be in place before the click, so that the event ends in this function, which counts the
  // calls and returns nothing.
  engine.answer("DPXDELIVERY.INVOKE_EVENTS", invoke);
  const down = editor(page, "Down");
  expect(down.getValue()).toBe(true);
  await userEvent.click(down.focusElement);
  await vi.waitFor(() => expect(invoke).toHaveBeenCalledOnce());
});

it.each([400, 1100])("ends a long label before the signs of its field on a screen %i pixels wide", async (width) => {
  // The width is set before the page is built, so that the page is laid out for it from the start.
  await screen.viewport(width, 800);
  const label = "State of the machine as agreed upon with the customer at the last inspection";
  const types = ["picklist", "reference", "date"];
  await showPage({ fields: types.map((dataType) => ({ name: dataType, dataType, label, nillable: false })) });
  // Measures for each field the space from the right edge of its label to its first visible
  // button. Where no button is visible, a point 37 pixels inside the input's right edge takes its
  // place.
  const spaces = [...document.querySelectorAll(".x-field")].flatMap((field) => {
    const [text, input] = [".x-field-label", ".x-input"].map((part) => field.querySelector(part));
    if (!text || !input) return [];
    const icon = [...input.querySelectorAll("button")].find((button) => button.checkVisibility());
    const end = icon?.getBoundingClientRect().left ?? input.getBoundingClientRect().right - 37;
    return end - text.getBoundingClientRect().right;
  });
  // Fields without a label or an input are left out above. If all were, `Math.min` would give
  // Infinity and the next line would pass without having measured anything.
  expect(spaces).toHaveLength(types.length);
  // Zero means that label and sign just touch; a negative space means that they overlap.
  expect(Math.min(...spaces)).toBeGreaterThanOrEqual(0);
});

it("opens one dialog at a time", async () => {
  const { page, view } = await showPage({
    fields: [
      { name: "Contact", dataType: "reference" },
      { name: "Problem", length: 1000 },
    ],
    record: { Contact: { key: "003", value: "Anna" }, Problem: "<b>Leaks</b>" },
  });
  await userEvent.click(editor(page, "Contact").focusElement);
  await userEvent.click(editor(page, "Problem").element.querySelector(".dpx-readonly-label")!);
  // The second click came while the lookup was open, so it must not have opened the text as well.
  expect(view.opened.map(({ view }) => view)).toEqual(["lookup"]);
  // Ends the lookup, after which the same click does open the text.
  view.comeBack();
  await userEvent.click(editor(page, "Problem").element.querySelector(".dpx-readonly-label")!);
  // The text is handed over as it is in the record, tags included, and the field's length becomes
  // the limit in the dialog.
  expect(view.opened[1]).toMatchObject({ view: "edittext", options: { text: "<b>Leaks</b>", maxLength: 1000 } });
});

it.each([
  { what: "a serial number in one line, as scanners and hands end it with Enter", dataType: "string", kept: "80002" },
  { what: "the lines of a remark", dataType: "textarea", kept: "80002\n" },
])("keeps $what, also where it has a dialog of its own", async ({ dataType, kept }) => {
  // Length 255 is above the limit of 250, so both types get the extended editor, which opens a
  // dialog for its text.
  const { page, view } = await showPage({ fields: [{ name: "Text", length: 255, dataType }], record: { Text: "" } });
  await userEvent.click(editor(page, "Text").element.querySelector(".dpx-readonly-label")!);
  // The view here only records what was to be opened, so the dialog is built by hand from the
  // recorded options, which are the ones the page passed.
  const dialog = TextView.create({ console: {} as ConcreteConsoleApp, options: view.opened[0]!.options });
  viewport().add(dialog);
  dialog.ready();
  await userEvent.type(dialog.element.querySelector("textarea")!, "80002{Enter}");
  // The same keys end differently: Enter adds nothing to a serial number, but starts a new line in
  // a remark.
  expect(dialog.down<Field>("#editor")!.getValue()).toBe(kept);
});

it("leads from a page to the records that are on the device", async () => {
  const { page } = await showPage({
    type: "VIEW RECORD",
    fields: ["Account", "Case", "New"].map((name) => ({ name, dataType: "reference" })),
    record: {
      Account: { key: "001", value: "Dairy" },
      Case: { key: "500", value: "00001031", isNameSyncData: true },
      New: { key: "a0W_local_1", value: "" },
    },
  });
  const links = [...page.element.querySelectorAll(".klor-lookup-navigate a")].map(({ textContent }) => textContent);
  // Case has no link, since `isNameSyncData` marks it as a record of which just the name is there.
  // New has no name yet, so its key serves as the text of the link.
  expect(links).toEqual(["Dairy", "a0W_local_1"]);
});

it("builds editors for a module's own fields, which know no page, and asks its own check", async () => {
  const { page } = await showPage({});
  // Has only what the builder and the editors ask of a field here, with no page data behind it.
  // Its type also serves as its name and label, so each field can be found by its type.
  const ownField = (datatype: string) => ({
    datatype,
    fieldName: datatype,
    fieldLabel: datatype,
    charLength: 20,
    precision: 5,
    scale: 0,
    required: datatype === "string",
    isFieldAccessible: () => true,
    getPicklistValues: () => [{ label: "Valve", value: "valve" }],
    getEventInfoFor: () => undefined,
    // Keeps the check that the editor registers, so the test can run it later. `checks` is
    // declared further down, which works because no binding is created before `buildSection` runs.
    createBinding: () => ({ setValidator: ({ handler }: { handler: () => Validation }) => void checks.push(handler) }),
    bind() {},
    unbind() {},
    triggerEvent() {},
  });
  const checks: (() => Validation)[] = [];
  const builder = page.__getSectionBuilder();
  // Kept so that the replacement can still call the builder's own check and change only the
  // message.
  const { validationHandler } = builder;
  // A `function` rather than an arrow, because `this` has to be the object the check is called on,
  // whose `compositionMetamodel` is the field being checked.
  builder.validationHandler = function () {
    return { ...validationHandler.call(this), message: `Own: ${this.compositionMetamodel!.fieldName}` };
  };
  const fields = ["string", "picklist", "boolean", "int"].map(ownField);
  // The cast stands for a whole field group, of which only its fields, data and title are given.
  builder.buildSection({ getChildNode: () => fields, getData: () => ({}), title: "Own" } as unknown as FieldGroup, 9);
  page.down<FieldEditor>("#field_picklist")!.setValue("valve");
  // The checks come in the order of the fields. Only the string is required, and it is empty, so
  // it alone is invalid; each message shows that the module's own check ran for the right field.
  expect(checks.map((check) => check())).toMatchObject([
    { isValid: false, message: "Own: string" },
    ...["picklist", "boolean", "int"].map((name) => ({ isValid: true, message: `Own: ${name}` })),
  ]);
});
