/*
 * Checks the grid of lines on a page and the dialog for a single line, from what is shown to what
 * reaches the page's data. showLines puts up the page and replaces some of the view's methods so
 * that calls can be watched; openLine taps a cell and builds the dialog from the options the view
 * recorded. Tests start on a tablet, so one for a laptop has to call useDevice before it shows the
 * page.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { page as screen, userEvent } from "vitest/browser";
import { KLOR } from "#lib/utils";
import type { Pair } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { LineRow } from "#modules/com.tarvonel.client.dpxdelivery/src/engine/lines/edited-line";
import type { FieldEditor } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/field-taps";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { viewport } from "#toolkit/toolkit";
import "../editview.ts";
import { EditDetailsView } from "../editview/edit-details-view.ts";
import { showPage } from "../testing/page-on-screen.ts";
import type { DetailSection } from "./detail-section.ts";

afterEach(clearScreen);
// Sets the device anew, so a test that chose the laptop doesn't pass it on to the next.
beforeEach(() => useDevice("tablet"));

/**
 * Cost is marked as not accessible, and the headings expected below have no column for it on
 * either device.
 */
const FIELDS = [
  { name: "Product", label: "Product" },
  { name: "Cost", label: "Cost", accessible: false },
  { name: "Price", label: "Price", dataType: "currency", scale: 2 },
  { name: "Billable", label: "Billable", dataType: "boolean" },
  { name: "Due", label: "Due", dataType: "date" },
  { name: "Note", label: "Note" },
];
/**
 * As numbers the prices sort 9, 12.5, 480; as texts they would sort 12.5, 480, 9, so sorting the
 * wrong way shows. Seal has no Id, so it can be told apart only by its place.
 */
const PARTS = [
  { Id: "1", Product: "Valve", Price: "9", Billable: "true", Due: "2026-06-16" },
  { Product: "Seal", Price: "12.5", Billable: "false", Due: null }, // not saved yet
  { Id: "3", Product: "Pump", Price: "480", Billable: "true", Due: null },
];
const MAY_DELETE = { ZAVAZ__Allow_Delete_Lines__c: true };
const EDIT_LINE = { title: "Edit <line>", processId: "LINE_EDIT", sequence: 1 };

function useDevice(type: string): void {
  KLOR.getClient().addApplicationParameter("client-type", type);
}

/**
 * What is passed in more is spread last, so a test can replace the fields or the detail settings
 * as well as add to them.
 */
async function showLines(more: object = {}, records: Record<string, unknown>[] = PARTS) {
  const shown = await showPage({ lines: { fields: FIELDS, detail: MAY_DELETE, records, ...more } });
  const section = shown.page.down<DetailSection>("dpx.delivery.editlineitems")!;
  // Deletes from the page's data by the index it is given, so a wrong index from the section
  // removes the wrong line and shows up in left.
  const deleteRecord = vi.fn((alias: string, rowIndex: number) => {
    shown.data.getData()!.deleteDetailRecords([{ rowIndex }], alias);
  });
  const save = vi.fn();
  Object.assign(shown.view, { deleteRecord, save, errorCorrectionhandler: vi.fn() });
  // products gives the order in the grid, left the order in the page's data. After sorting the two
  // differ.
  const products = () =>
    section
      .getStore()
      .getRange()
      .map((row) => row.get("Product"));
  const left = () => shown.data.getDetailValueFromPath("details.LINES").lines.map((line) => line["Product"]);
  return { ...shown, section, save, products, left };
}

it("opens and removes the line that was tapped, however the lines are sorted", async () => {
  useDevice("laptop");
  const { view, products, left, data } = await showLines();
  await screen.getByRole("button", { name: "Price" }).click();
  // The second click turns the order round, which puts the highest price first: 480, 12.5, 9.
  await screen.getByRole("button", { name: "Price" }).click();
  expect(products()).toEqual(["Pump", "Seal", "Valve"]);
  // Sorting changes only how the lines are shown and mustn't count as input.
  expect(data.hasUnsavedInput()).toBe(false);

  await screen.getByText("Valve").click();
  await screen.getByText("Pump").click(); // a second tap before the dialog is there
  // Valve is first in the data but last in the sorted grid, and rowIndex is its place in the grid.
  // The single entry shows that the tap on Pump opened nothing.
  expect(view.opened).toMatchObject([{ view: "editdetails", options: { recordId: "1", rowIndex: 2 } }]);

  const remove = (row: number) => screen.getByRole("button", { name: "Remove Item" }).nth(row).click();
  await remove(1);
  expect([products(), left()]).toEqual([
    ["Pump", "Valve"],
    ["Valve", "Pump"],
  ]);
  // Row 0 of the grid is now Pump, which is at index 1 in the data. Mixing up the two orders would
  // remove Valve instead.
  await remove(0);
  expect([products(), left()]).toEqual([["Valve"], ["Valve"]]);
  expect(view.opened).toHaveLength(1);
});

it("opens a copied line that breaks a rule, also where another one without an id stands before it", async () => {
  const { view, section } = await showLines({}, [{ Product: "Seal" }, { Product: "Pump" }]);
  // Neither line has an id, so a search by id would stop at Seal. Place 1 has to lead to Pump.
  section.__openLine({ section: "lines", place: 1 });
  expect(view.opened).toMatchObject([{ options: { rowIndex: 1 } }]);
});

async function openLine(text: string, { view, engine, model }: Awaited<ReturnType<typeof showPage>>) {
  // Lets the dialog find the model of the page shown here when it asks the engine.
  vi.spyOn(engine, "getPageMetaData").mockReturnValue(model);
  await screen.getByText(text).click();
  // Takes the first entry the view recorded, so the helper fits only the first line that a test
  // opens.
  const dialog = EditDetailsView.create({ deliveryEngine: engine, options: view.opened[0]!.options });
  viewport().add(dialog);
  dialog.ready();
  return dialog;
}

it.each([
  ["laptop", "Valve", "Note"], // the product itself is fixed
  ["laptop", "9.00", "Price"],
  ["tablet", "9.00", undefined], // where a field would bring up keys
])("begins a line in the cell that was tapped, or where it can be filled in: %s, %s", async (device, cell, place) => {
  useDevice(device);
  const fields = [
    { name: "Product", updateable: false },
    { name: "Note", label: "Note" },
    { name: "Price", label: "Price", dataType: "currency", scale: 2 },
  ];
  const dialog = await openLine(cell, await showLines({ fields }));
  const update = vi.spyOn(dialog, "update");
  KLOR.showDialog(dialog, dialog.getDialogConfig());
  // Enter pressed right after opening must not set off update, which would leave the line before
  // anything is filled in.
  await userEvent.keyboard("{Enter}");
  expect(update).not.toHaveBeenCalled();
  // If the focus is on an element without labels, such as the body, the chain gives undefined,
  // which is what the tablet case expects.
  expect((document.activeElement as HTMLInputElement).labels?.[0]?.textContent).toBe(place);
});

it("offers the choices of a line whose record type is empty and can't be filled in", async () => {
  const picklistValues = [{ value: "Repair", label: "Repair" }];
  const activity = { name: "Activity", dataType: "picklist", picklistValues };
  // The record type is empty and can't be updated, so there is no way to choose one first. The
  // choices of Activity have to be enabled all the same.
  const fields = [{ name: "Product" }, activity, { name: "RecordTypeId", updateable: false }];
  const lines = { fields, records: [{ Id: "1", Product: "Valve", RecordTypeId: "" }] };
  const dialog = await openLine(
    "Valve",
    await showPage({ lines, recordTypes: [{ recordTypeId: "012", name: "Use" }] }),
  );
  expect(dialog.down<FieldEditor>("#field_Activity")!.getDisabled()).toBe(false);
});

it.each([true, false])("offers a new line after the last one only where the office allows it: %s", async (mayAdd) => {
  // Pump is the last of the three lines, which is where a new one would follow.
  const dialog = await openLine("Pump", await showLines({ detail: { ZAVAZ__Allow_New_Lines__c: mayAdd } }));
  expect(dialog.down("#newbtn")!.isHidden()).toBe(!mayAdd);
});

it("doesn't offer to bring back into one line what was cleared in another", async () => {
  const dialog = await openLine("Valve", await showLines());
  const due = dialog.down<FieldEditor>("#field_Due")!;
  const icon = due.element.querySelector<HTMLElement>(".x-clear-icon")!;
  icon.click();
  // The icon stays after clearing, now to bring the date back. Seal has no date of its own, so
  // moving on must hide it.
  expect(icon.hidden).toBe(false);
  dialog.update(false, "Next");
  expect([due.getValue(), icon.hidden]).toEqual([undefined, true]);
});

it("keeps for a power cut what is typed in a line, but no date that is half typed: nothing checks a closed line", async () => {
  const { section, ...shown } = await showLines();
  const dialog = await openLine("Valve", shown);
  const type = (name: string, text: string) =>
    userEvent.fill(dialog.down<FieldEditor>(`#field_${name}`)!.focusElement, text);
  await type("Note", "Leaks");
  // Complete even without leading zeros, so Due is kept for now.
  await type("Due", "2026-6-3");
  const { record } = section.getSectionModel();
  expect(Object.keys(record.input)).toEqual(["Due", "Note"]);
  await type("Due", "2026-6-31");
  // June has 30 days, so the added 1 makes this no date, and the value kept before must go too.
  expect(Object.keys(record.input)).toEqual(["Note"]);
});

it("lets only new lines be changed where the org takes no changes, and says so when it gets one meanwhile", async () => {
  // The second line has an id from the device and counts as new, so it stays open to changes
  // although updateable is false below.
  const records = [
    { Id: "1", Product: "Valve" },
    { Id: "Line_local_2", Product: "Seal" },
  ];
  const dialog = await openLine("Valve", await showPage({ lines: { fields: FIELDS, records }, updateable: false }));
  const product = () => dialog.down<FieldEditor>("#field_Product")!;
  const shown = () => [product().getValue(), product().getReadOnly()];
  expect(shown()).toEqual(["Valve", true]);
  dialog.update(false, "Next");
  expect(shown()).toEqual(["Seal", false]);
  product().setValue("Seal kit");
  dialog.update(false, "Previous");
  expect(shown()).toEqual(["Valve", true]);
  dialog.update(false, "Next");
  // The change has to outlast going to the other line and back.
  expect(shown()).toEqual(["Seal kit", false]);

  product().setValue("Pump");
  // From here on the line has an id in the org and is no longer new, while the dialog still holds
  // a change to it.
  addOpenRecordRemoteId("Line_local_2", "2");
  dialog.update(false, "Previous");
  // The dialog stays on this line instead of moving to Valve, so the text typed isn't lost without
  // a word.
  expect(shown()).toEqual(["Pump", false]);
  await screen.getByText("1 Issue Found").click();
  await expect.element(screen.getByText("Only the office can change it now.")).toBeVisible();
});

it("adds one line for whoever taps twice to get the next one", async () => {
  const shown = await showLines();
  const { engine } = shown;
  const dialog = await openLine("Pump", shown);
  const add = vi.fn(() => []);
  engine.answer("DPXDELIVERY.ADD_RECORDS", add);
  dialog.update(false, "AddNew");
  // Waits until the first request is over and the dialog is free again. The next call then must
  // neither send a second request nor block the dialog.
  await vi.waitFor(() => expect([add.mock.calls.length, dialog.isApplicationBlocked()]).toEqual([1, false]));
  dialog.update(false, "AddNew");
  expect([add.mock.calls.length, dialog.isApplicationBlocked()]).toEqual([1, false]);
});

it("gives the page what was changed in a line, and nothing else", async () => {
  const { section, data } = await showLines();
  const stored = () => data.getReferenceValueFromPath("details.LINES") as { lines: Record<string, unknown>[] };
  // Copied, because a comparison with the live lines would also succeed if they had been changed
  // in place.
  const before = structuredClone(stored().lines);
  const [valve, seal] = section.getStore().getRange();
  const change = (row: unknown, name: string, value: unknown) =>
    section.getSectionModel().fill(row as LineRow, name, { key: value, value } as Pair);
  change(valve, "Price", 10);
  change(valve, "Billable", false);
  change(seal, "Due", "2026-06-17");
  // Hidden isn't among the fields of the section, yet its value has to be stored like the others.
  change(seal, "Hidden", "by a mapping");
  expect(data.hasUnsavedInput()).toBe(true);
  // Carries the input over into the stored lines; until then it only counts as unsaved.
  data.readBindings();
  const wrapped = (fieldapiname: string, value: unknown) => ({ fieldapiname, fieldvalue: { key: value, value } });
  // Price is stored as the plain number, while the others are wrapped with their name and a pair,
  // and the boolean false becomes the text "false". Comparing the whole list also shows that Pump
  // stays as it was.
  expect(stored().lines).toEqual([
    { ...before[0], Price: 10, Billable: wrapped("Billable", "false") },
    { ...before[1], Due: wrapped("Due", "2026-06-17"), Hidden: wrapped("Hidden", "by a mapping") },
    before[2],
  ]);
});

it.each<[string, (section: DetailSection) => void]>([
  ["into its row", (section) => section.getStore().getAt(0)!.set({ Price: 10, Due: "2026-06-17" })],
  [
    "into the lines as the section gives them",
    (section) => {
      const { lines } = section.getValueHandler();
      // The date is written as a pair under Due__key, and the check below expects it as a plain
      // text under Due.
      Object.assign(lines[0]!, { Price: 10, Due__key: { key: "2026-06-17", value: "2026-06-17" } });
      section.setValueHandler({ lines });
    },
  ],
  [
    "into what the section says of its lines",
    (section) => {
      const read = section.getValueHandler.bind(section);
      // Replaces the method itself, so the change appears each time the section is asked for its
      // lines. Nothing is set on the section, so asking it is the only way to notice.
      section.getValueHandler = () => {
        const { lines } = read();
        Object.assign(lines[0]!, { Price: 10, Due__key: { key: "2026-06-17", value: "2026-06-17" } });
        return { lines };
      };
    },
  ],
])("saves what another module writes %s", async (_, write) => {
  const { section, data, products } = await showLines();
  write(section);
  expect(data.hasUnsavedInput()).toBe(true);
  data.readBindings();
  const [valve, ...others] = data.getDetailValueFromPath("details.LINES").lines;
  // Billable wasn't written by the other module and must keep its value.
  expect(valve).toMatchObject({ Product: "Valve", Price: 10, Due: "2026-06-17", Billable: "true" });
  expect(others).toMatchObject([{ Product: "Seal", Due: null }, { Product: "Pump" }]);
  expect(products()).toEqual(["Valve", "Seal", "Pump"]);
});

it("changes a line in all sections that show it", async () => {
  const { page, data } = await showLines({ alsoIn: "ALL" });
  const change = (section: string, price: number) => {
    const grid = page.down<DetailSection>(`#Detail_${section}`)!;
    const lines = grid.getSectionModel();
    // Takes the steps of an edit in order: bind the row, change the record, persist it, then read
    // it into the page's data. The price is then looked up in both sections.
    lines.setExtendedEditRowBindingContext(grid.getStore().getRange().at(-1) as unknown as LineRow);
    lines.record.setValueToPath("Price", price);
    lines.extendedEditPersistBindings();
    data.readBindings();
    return ["LINES", "ALL"].map((each) => data.getDetailValueFromPath(`details.${each}`).lines.at(-1)!["Price"]);
  };
  // The edits alternate between the sections, so one that still held its old price would spoil the
  // next step. Each price must arrive twice: 7 gives [7, 7].
  expect([change("LINES", 5), change("ALL", 6), change("LINES", 7)]).toEqual([5, 6, 7].map((price) => [price, price]));
  // The second match proves that both grids show the new price, not just the data.
  await expect.element(screen.getByText("7.00").nth(1)).toBeVisible();
});

// Each row gives the device, the linked processes, the detail settings, the headings and the menu;
// undefined means no Actions button. The empty heading belongs to the column of that button, last
// on a tablet and first on a laptop. Tablets leave out Note, and on a laptop Remove Item isn't in
// the menu.
it.each([
  ["tablet", [EDIT_LINE], MAY_DELETE, ["Product", "Price", "Billable", "Due", ""], ["Remove Item", "Edit <line>"]],
  ["tablet", [EDIT_LINE], {}, ["Product", "Price", "Billable", "Due", ""], ["Edit <line>"]],
  ["tablet", [], MAY_DELETE, ["Product", "Price", "Billable", "Due"], undefined],
  ["laptop", [EDIT_LINE], MAY_DELETE, ["", "Product", "Price", "Billable", "Due", "Note"], ["Edit <line>"]],
  ["laptop", [], {}, ["Product", "Price", "Billable", "Due", "Note"], undefined],
])("offers on a %s what can be done with a line (%#)", async (device, linkedProcesses, detail, headings, menu) => {
  useDevice(device);
  const { section } = await showLines({ linkedProcesses, detail });
  const shown = [...section.element.querySelectorAll(".x-grid-header > .x-cell")].map(({ textContent }) => textContent);
  expect(shown).toEqual(headings);
  const signs = screen.getByRole("button", { name: "Actions" });
  // One button for each of the three lines, the unsaved one included, or none at all.
  expect(signs.all()).toHaveLength(menu ? PARTS.length : 0);
  if (!menu) return;
  await signs.nth(1).click();
  expect([...document.querySelectorAll(".dpx-menu:not([hidden]) .x-button")].map((entry) => entry.textContent)).toEqual(
    menu,
  );
  const { scrollHeight, clientHeight } = document.querySelector(".dpx-menu:not([hidden]) > .x-inner")!;
  expect(scrollHeight).toBe(clientHeight); // otherwise scroll bars would cover it
  // A second tap on the same button has to close the menu again.
  await signs.nth(1).click();
  expect(document.querySelector(".dpx-menu:not([hidden])")).toBeNull();
});

it("tells that another process saves the page, and starts it once the technician agrees", async () => {
  const { view, save } = await showLines({ linkedProcesses: [EDIT_LINE] });
  const start = async (answer: string) => {
    await screen.getByRole("button", { name: "Actions" }).nth(2).click();
    await screen.getByRole("button", { name: "Edit <line>" }).click();
    await screen.getByRole("button", { name: answer, exact: true }).click();
  };
  // Cancelled first, so the single call of save below can only come from the OK.
  await start("Cancel");
  await start("OK");
  await vi.waitFor(() => expect(save).toHaveBeenCalledOnce());
  // Id 3 and index 2 both belong to Pump, whose menu was opened.
  expect(save.mock.calls[0]).toMatchObject([{ processId: "LINE_EDIT", recordId: "3", recordIndex: 2 }]);
  expect(view.opened).toEqual([]);
});

it("says what is wrong with a page without lines", async () => {
  const outcomes = [];
  // Entries that are left out take the defaults of the loop: ["Warn"] stands for a page with all
  // fields where lines may be added.
  const pages = [["Disallow"], ["Warn"], ["Allow"], ["Disallow", []], ["Disallow", FIELDS, false]] as const;
  for (const [rule, fields = FIELDS, createable = true] of pages) {
    const detail = { ZAVAZ__Action_On_Zero_Lines__c: rule };
    const { data } = await showPage({ lines: { fields: [...fields], detail, records: [] }, createable });
    const { errors, warnings } = data.readBindings(true);
    outcomes.push([rule, errors.length, warnings.length]);
    // Cleared inside the loop, since afterEach runs only once, after the last page.
    clearScreen();
  }
  expect(outcomes).toEqual([
    ["Disallow", 1, 0],
    ["Warn", 0, 1],
    ["Allow", 0, 0],
    ["Disallow", 0, 0], // where the office hides what lines consist of
    ["Disallow", 0, 0], // where only the office may add any
  ]);
});

it("says what a line still lacks that was being filled in when the power went", async () => {
  const fields = [{ name: "Product" }, { name: "Note", nillable: false }];
  // The line has an id, but __new marks it as still being filled in. Note is missing although it
  // can't be empty, so the check has to name it.
  const { data } = await showLines({ fields }, [{ Id: "1", Product: "Valve", __new: true }]);
  expect(data.readBindings(true).errors).toMatchObject([{ message: expect.stringContaining("Note is required") }]);
});

it("lets the technician try again after a line could not be added", async () => {
  const { engine, view, section } = await showLines({ detail: { ZAVAZ__Allow_New_Lines__c: true } });
  let tries = 0;
  engine.answer("DPXDELIVERY.ADD_RECORDS", () => {
    tries++;
    throw new Error("The device is full");
  });
  // __selected holds back further taps while a line is being added. Nothing here resets it, so
  // after a failure that is left to the section's model.
  Object.assign(view, {
    addNew() {
      if (view.__selected) return;
      view.__selected = true;
      void section.getSectionModel().addNew(section);
    },
  });
  const add = screen.getByRole("button", { name: "Add" });
  await userEvent.click(add);
  await expect.element(screen.getByText("The line could not be added")).toBeVisible();
  // Without this wait the second click could come while __selected is still true and be dropped.
  await vi.waitFor(() => expect(view.__selected).toBe(false));
  await userEvent.click(add);
  // The answer fails each time, so a count of 2 shows that the second tap got through to the
  // engine.
  await vi.waitFor(() => expect(tries).toBe(2));
});
