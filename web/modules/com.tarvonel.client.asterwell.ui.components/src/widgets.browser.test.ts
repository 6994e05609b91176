/*
 * Drives the explorer's widgets in a real browser, with clicks and keys, and checks what the user
 * would see and what the callers get back. The widget names are registered once before all tests,
 * and the screen is cleared after each, so every test builds its own widgets. Within a test the
 * steps depend on each other: focus, open menus and ticked rows carry over from one step to the
 * next.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { DatetimeUtil } from "#lib/datetimeutils";
import { clearScreen, prepareToolkit } from "#toolkit/testing/page";
import { troublesOfScripts } from "#toolkit/testing/scripts";
import { Button, Container, Spacer, Store, takeCaptionsAsText, viewport } from "#toolkit/toolkit";
import { UIElementsCreationHelper } from "./creation.ts";
import { KLORDatetime } from "./dates.ts";
import { KLORGrid } from "./searchable.ts";
import { nameWidgets } from "./vocabulary.ts";
import {
  type Checkbox,
  CheckGrid,
  confirm,
  type KLORButton,
  type KLORWindow,
  leadKeyboard,
  MenuButton,
  openDialog,
  SearchBar,
  searchField,
  textOf,
} from "./widgets.ts";

/**
 * Markup that would create an image and run a script if it were inserted as HTML. Shown as plain
 * text, it stays readable and creates no element.
 */
const HOSTILE = "<img src=x onerror=alert(1)> & Sons";

beforeAll(() => {
  prepareToolkit();
  takeCaptionsAsText();
  nameWidgets();
});
afterEach(clearScreen);

/**
 * Names have to match in whole. Otherwise a short one such as "No" would also find longer labels
 * that contain it.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const entry = (name: string) => page.getByRole("menuitem", { name, exact: true });

it("opens a menu by tap and by key, and closes it by a choice, by Escape and by a tap elsewhere", async () => {
  const chosen: unknown[] = [];
  // Reads a setting that the menu item was given besides text and handler, which shows that such
  // extras are kept on the entry.
  const handler = (entry: Button) => chosen.push((entry as unknown as { account: string }).account);
  const menu = MenuButton.create({
    text: "Accounts",
    menuItems: [
      { text: "Gone", disabled: true, handler },
      { text: HOSTILE, account: "A", handler },
      { text: "Lakeview Hospital", account: "B", handler },
    ],
  });
  const elsewhere = Button.create({ text: "Elsewhere", handler: () => chosen.push("elsewhere") });
  viewport().add(Container.create({ layout: "hbox", items: [menu, Spacer.create({ width: 500 }), elsewhere] }));

  await button("Accounts").click();
  await entry(HOSTILE).click();
  // Polls, since the handler may run only after the click has returned.
  await vi.waitFor(() => expect(chosen).toEqual(["A"]));
  expect(menu.getMenu().isHidden()).toBe(true);
  expect(document.querySelector("img")).toBeNull();
  // The focus is back on the menu button. The key presses that follow depend on it, since they go
  // to the focused element.
  expect(document.activeElement).toBe(menu.element);

  // The first Enter opens the menu on the entry for A, as the disabled "Gone" is passed over. The
  // arrow moves on to B, and the second Enter chooses it.
  await userEvent.keyboard("{Enter}{ArrowDown}{Enter}");
  await vi.waitFor(() => expect(chosen).toEqual(["A", "B"]));
  // Typing "la" jumps to "Lakeview Hospital", so B is chosen again.
  await userEvent.keyboard("{Enter}la{Enter}");
  await vi.waitFor(() => expect(chosen).toEqual(["A", "B", "B"]));

  await userEvent.keyboard("{Enter}");
  await expect.element(entry("Gone")).toBeDisabled();
  await userEvent.keyboard("{Escape}");
  expect(menu.getMenu().isHidden()).toBe(true);

  // Entries keep the order of menuItems, so position 0 is "Gone".
  menu.__entries[0]!.enable();
  await button("Accounts").click();
  await expect.element(entry("Gone")).toBeEnabled();
  await button("Elsewhere").click();
  expect(menu.getMenu().isHidden()).toBe(true);
  // The list has no "elsewhere": the tap outside closed the menu without pressing the button under
  // it.
  expect(chosen).toEqual(["A", "B", "B"]);
});

it("answers a question with what was ticked, and with nothing after No and Escape", async () => {
  const ask = () => confirm({ message: `${HOSTILE}\nAre you sure?`, choices: { cascade: "Clone all child Records" } });
  // Holds promises, not answers. Each question is settled by the clicks or the key after it, and
  // all three are compared at the end.
  const answers = [ask()];
  await expect.element(page.getByText(HOSTILE)).toBeVisible();
  await page.getByLabelText("Clone all child Records").click();
  await button("Yes").click();
  answers.push(ask());
  await button("No").click();
  answers.push(ask());
  await userEvent.keyboard("{Escape}");
  expect(await Promise.all(answers)).toEqual([{ cascade: true }, undefined, undefined]);
  expect(document.querySelector("dialog")).toBeNull();
});

it("ticks rows of a dialog only through their boxes, and answers with them in that order", async () => {
  const search = vi.fn();
  const store = Store.create({ data: ["Control Panel", "Conveyor Belt", "Display"].map((Name) => ({ Name })) });
  const grid = CheckGrid.create({ store, columns: [{ text: "Name", dataIndex: "Name" }], itemHeight: 56 });
  // The promise stays open until a button calls close. "Add" passes the names of the ticked rows,
  // "Cancel" passes nothing.
  const answer = openDialog<unknown[]>((close) => ({
    title: "Products & parts",
    items: [SearchBar.create({ docked: "top", search, found: grid }), grid],
    buttons: [
      { text: "Add", handler: () => close(grid.getSelections().map((product) => product.get("Name"))) },
      { text: "Cancel", handler: () => close() },
    ],
  }));
  const [head, bar] = document.querySelector(".explorer-dialog")!.children;
  expect([head!.textContent, bar!.className]).toEqual(["Products & parts", expect.stringContaining("dpx-search-bar")]);

  await page.getByPlaceholder("Search").fill("Belt ");
  await userEvent.keyboard("{Enter}");
  // The blank after "Belt" is trimmed before the search. As the search is a mock, the grid keeps
  // its three rows for the steps below.
  expect(search).toHaveBeenCalledExactlyOnceWith("Belt");
  await userEvent.keyboard("{ArrowDown}");
  expect(document.activeElement).toBe(grid.element.querySelector(".x-row"));

  // Taps a row at x pixels from its left edge and 4 pixels below its top edge.
  const tap = (row: number, x: number) =>
    userEvent.click(grid.element.querySelectorAll(".x-row")[row]!, { position: { x, y: 4 } });
  // Ticks "Display", since the column of the box counts over the height of the row. The next two
  // taps, on a name and at x 150, tick nothing.
  await tap(2, 20); // above the box
  await userEvent.click(page.getByText("Control Panel"));
  await tap(1, 150);
  // Enter ticks the focused row, here "Control Panel". It comes second in the answer, because the
  // selections follow the order of ticking and not that of the rows.
  grid.focusRow(0);
  await userEvent.keyboard("{Enter}");
  await button("Add").click();
  expect(await answer).toEqual(["Display", "Control Panel"]);
});

it("replaces what was searched before, when its screen comes again", async () => {
  const field = searchField(() => {});
  const screen = viewport().add<Container>(Container.create({ items: [field] }));
  leadKeyboard(screen, field, CheckGrid.create({}));
  field.setValue("Pump");
  // Hiding and showing fires the "show" handler, which focuses the field and selects "Pump".
  // Typing then replaces it; without the selection both words would be in the field.
  screen.hide();
  screen.show();
  await userEvent.keyboard("Lamp");
  expect(textOf(field)).toBe("Lamp");
});

it("keeps a day and a time as the technician's clock shows them, whichever zone that is in", () => {
  DatetimeUtil.setTimezone("America/New_York");
  const field = KLORDatetime.create({ value: "2024-03-05T14:05:00" });
  expect(field.getValue()).toBe("2024-03-05T14:05:00");
  expect(field.getFormattedValue()).toMatch(/14:05|2:05 PM/);
  // A day without a time gives an empty value, and so does text that has a "T" but is no date.
  // Slashes are accepted, and come back as hyphens.
  for (const [given, value] of [
    ["2024-03-05", ""],
    ["2024/03/05T14:05:00", "2024-03-05T14:05:00"],
    ["soonT", ""],
  ]) {
    field.setValue(given);
    expect(field.getValue()).toBe(value);
  }
});

it("makes a window of the widgets that other modules know", async () => {
  const chosen: string[] = [];
  const entryOf = (text: string) => ({ text, handler: () => chosen.push(text) });
  const helper = new UIElementsCreationHelper();
  // Takes a full name or a short type name. The type argument is only asserted, so it has to fit
  // the name.
  const make = <Made>(name: string, settings: object) => helper.doCreate(name, settings) as Made;
  const own = make<KLORButton>("com.tarvonel.client.asterwell.ui.components.KLORButton", {
    text: "Own",
    menu: { items: [entryOf("One")] },
  });
  const urgent = make<Checkbox>("klor.checkbox", { fieldLabel: "Urgent", checked: true });
  const address = make<Container>("klor.fieldcontainer", { fieldLabel: "Address", items: [urgent] });
  const accounts = MenuButton.create({ text: "Accounts" });
  // Entries can also be added after the button is created, not just through its settings.
  accounts.getMenu().add(entryOf("Two"));
  const settings = { title: "Own", width: 500, height: 400, items: [address, own, accounts] };
  const sheet = make<KLORWindow>("klor.window", settings);
  sheet.show();

  await button("Own").click();
  await entry("One").click();
  await button("Accounts").click();
  await entry("Two").click();
  await vi.waitFor(() => expect(chosen).toEqual(["One", "Two"]));
  await expect.element(page.getByText("Address")).toBeVisible();
  await page.getByLabelText("Urgent").click();
  // The box starts ticked, so one click on its label leaves it false.
  expect([urgent.getValue(), sheet.element.offsetWidth]).toEqual([false, 500]);
});

it("searches records and nodes by any text in them, which is no pattern", () => {
  const grid = KLORGrid.create({ data: [{ Name: "a.c Pump" }, { Name: "abc Lamp" }, { Name: null }] });
  // Case is ignored, but the dot stands for itself: as a pattern, "A.C" would also find "abc
  // Lamp". The null name counts as empty text.
  grid.search("A.C");
  expect(grid.getRecords()).toEqual([{ Name: "a.c Pump" }]);
  grid.search("");
  expect(grid.getRecords()).toHaveLength(3);
});

it("takes null for none, and keeps what scripts put on it", () => {
  expect(troublesOfScripts("com.tarvonel.client")).toEqual([]);
});
