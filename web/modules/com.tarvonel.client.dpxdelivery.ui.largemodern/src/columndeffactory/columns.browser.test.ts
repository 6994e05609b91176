/*
 * Browser tests of the columns that `ColumnDefFactory` creates, most of them drawn in a real grid
 * with a few lines. They cover which cells become links, whether values fit on one line, how other
 * modules replace a creator, and how a line is removed or edited. The editing tests go through
 * taps and the focus, since these decide when a line gets its new value.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { page as screen, userEvent } from "vitest/browser";
import { clearScreen, prepareToolkit, show } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { Store } from "#toolkit/toolkit";
import { TransactionView } from "../api.ts";
import { ColumnDefFactory } from "../columndeffactory.ts";
import type { ActingSection } from "./action-column.ts";

beforeEach(() => prepareToolkit());
afterEach(clearScreen);

/**
 * The name also serves as the heading. Short headings keep the width that a column gets from its
 * heading small, so the minimum for the type decides.
 */
const field = (fieldName: string, datatype: string) => ({ fieldName, fieldLabel: fieldName, datatype, scale: 0 });

it("leads on from records and web addresses, and from nothing else that looks like one", () => {
  const factory = new ColumnDefFactory(TransactionView.create({ options: {} }));
  // This has to be set before the columns are created, because the factory chooses the renderer of
  // a column at that moment.
  factory.isDisplayOnly = true;
  const columns = [field("Site", "url"), field("Account", "reference")].map((each) =>
    factory.createColumnDefinition(each),
  );
  // The first line has two links, and its name contains markup that must appear as text. In the
  // second line `isNameSyncData` keeps the account from being a link. The third has a scheme other
  // than http or https and an account without a key, and the last has no values at all.
  const data = [
    { Site: "www.dairy.example", Account: "<b>Dairy</b>", Account__key: { key: "001", value: "Dairy" } },
    { Site: "http://dairy.example", Account: "Brewery", Account__key: { key: "002", isNameSyncData: true } },
    { Site: "javascript:alert(1)", Account: "Bakery" },
    { Site: null, Account: null },
  ];
  const grid = show("klor.grid", { columns, data, autoHeight: true });
  const links = [...grid.element.querySelectorAll<HTMLAnchorElement>("a")];
  expect(links.map(({ textContent }) => textContent)).toEqual([
    "www.dairy.example",
    "<b>Dairy</b>",
    "http://dairy.example",
  ]);
  expect(links[0]!.href).toBe("https://www.dairy.example/");
});

it.each([
  ["an amount", "currency", 12345.67, "12,345.67"],
  ["a day", "date", "2026-12-31", "2026-12-31"],
  ["a word", "string", "Staircase", "Staircase"],
  ["what stands before a machine's number", "reference", "FM-20 No.", "FM-20 No."],
])("shows %s in one line, however many columns there are", (_, datatype, value, shown) => {
  // Three columns compete for 200 pixels, so only their minimum widths protect the value. For an
  // amount that is 108, since the heading "Net" asks for just 9 * 7.5 + 16 = 83.5.
  const fields = ["Net", "Tax", "Sum"].map((name) => ({ ...field(name, datatype), scale: 2 }));
  const columns = fields.map((each) => new ColumnDefFactory().createColumnDefinition(each));
  const grid = show("klor.grid", { columns, data: [{ Net: value }], autoHeight: true, width: 200 });
  // The range yields a rectangle for each line that the text takes, so a count of 1 means that it
  // wasn't broken.
  const text = document.createRange();
  text.selectNodeContents(grid.element.querySelector(".x-row .x-lines")!);
  expect([text.toString().trim(), text.getClientRects().length]).toEqual([shown, 1]);
});

it("has columns for other modules: with creators of their own, and for lines in sections of their own", async () => {
  const factory = new ColumnDefFactory();
  // Set on this one factory, this hides the method of the prototype. `createColumnDefinition`
  // looks up the creator by name at each call and therefore finds it.
  factory.createNumberColumnDefinition = ({ fieldName }) => ({ text: `Own ${fieldName}`, dataIndex: fieldName });
  const doDeleteRow = vi.fn();
  const section = { getLinkedProcesses: () => undefined, doDeleteRow } as unknown as ActingSection;
  const width = { width: 50, minWidth: 50, maxWidth: 50 };
  const actions = [true, false].map((allowDeleteLines) =>
    factory.createActionColumnWithNavigationBtnDefinition({ ...width, isDesktop: true, allowDeleteLines }, section),
  );
  // The width is 50 for each icon shown. Without linked processes there is no menu, so the removal
  // button alone gives 50, and without it 0 remains. These results replace the `width` and
  // `maxWidth` that were passed in.
  expect(actions.map((column) => [column.width, column.maxWidth])).toEqual([
    [50, 50],
    [0, 0],
  ]);
  const columns = [actions[0]!, factory.createColumnDefinition(field("Quantity", "double"))];
  show("klor.grid", { columns, data: [{ Quantity: 3 }, { Quantity: 1 }], autoHeight: true });
  await expect.element(screen.getByText("Own Quantity")).toBeVisible();
  await screen.getByRole("button", { name: "Remove Item" }).nth(1).click();
  // The index is the line's position in the store, so the second button reports 1.
  expect(doDeleteRow).toHaveBeenCalledExactlyOnceWith(null, 1);
});

it("takes what is typed into a line when the field is left, and not before", async () => {
  const store = Store.create({ data: [{ Quantity: 3 }, { Quantity: 1 }] });
  const columns = [new ColumnDefFactory().createColumnDefinitionWidget(field("Quantity", "percent"))];
  const openLine = vi.fn();
  const grid = show("klor.grid", { columns, store, width: 600, height: 400, listeners: { itemtap: openLine } });
  // The first tap makes the editor editable and focuses it, which is why the next line can find
  // the input by its focus.
  await screen.getByText("3", { exact: true }).click();
  const input = grid.element.querySelector<HTMLInputElement>("input:focus")!;
  await userEvent.fill(input, "12");
  expect(store.getAt(0)!.get("Quantity")).toBe(3);
  input.blur();
  expect(store.getAt(0)!.get("Quantity")).toBe(12);
  await expect.element(screen.getByText("12", { exact: true })).toBeVisible();
  // The cell stops the tap before it gets to the grid, so starting to edit doesn't also open the
  // line.
  expect(openLine).not.toHaveBeenCalled();
});

it("offers a field's choices in a line", async () => {
  const choices = ["--None--", "Open", "Closed"].map((label) => ({ label, value: label.toLowerCase() }));
  const store = Store.create({ data: [{ State: "open" }] });
  const State = { ...field("State", "picklist"), getPicklistValues: () => choices };
  show("klor.grid", { columns: [new ColumnDefFactory().createColumnDefinitionWidget(State)], store, height: 400 });
  // This tap only makes the field editable. It takes the next one to open the list.
  await screen.getByText("Open").click();
  await screen.getByRole("combobox").click();
  await screen.getByRole("option", { name: "Closed" }).click();
  // The choice may reach the line a little after the click, hence the poll.
  await expect.poll(() => store.getAt(0)!.get("State")).toBe("closed");
});
