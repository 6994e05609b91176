/*
 * Shows widgets in a real browser and checks what people meet there: size and place, taps and
 * swipes, keyboard, menus, selection and drawing. `prepareWidgets` runs once, `show` puts a widget
 * on the page, and `clearScreen` tidies up after each test. Gestures are made of single events by
 * `touch`, while `userEvent` and `cdp` drive the browser itself. Many effects come with a delay,
 * so tests wait for them with `vi.waitFor`, or pause where something must not happen.
 */
import { afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import { KLOR } from "#lib/utils";
import { troublesOfScripts } from "#toolkit/testing/scripts";
import { byId, type Component, type Model } from "#toolkit/toolkit";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

beforeAll(prepareWidgets);
afterEach(clearScreen);

/**
 * Sends a single pointer event. Browsers add no click to events made by scripts, so a test that
 * needs one dispatches it itself. Moves and lifts often go to `window`, as the finger may have
 * left the element by then.
 */
const touch = (type: string, target: EventTarget, clientX: number, clientY: number, pointerId = 1) =>
  target.dispatchEvent(
    new PointerEvent(type, { clientX, clientY, bubbles: true, pointerId, isPrimary: true, button: 0, buttons: 1 }),
  );
/**
 * For effects that should not come: there is nothing to wait for, so the test lets a fixed time
 * pass.
 */
const pause = (time: number) => new Promise((done) => setTimeout(done, time));

// Both items could hold on to the wheel without any use for it: the first scrolls only sideways,
// and the second has nothing to scroll.
it.each([
  [
    "a list that is too wide",
    {
      xtype: "klor.panel",
      scrollable: "horizontal",
      items: [{ xtype: "klor.grid", autoHeight: true, columns: [{ text: "Name", dataIndex: "name", minWidth: 2000 }] }],
    },
  ],
  ["a short text", { xtype: "klor.field.textarea", value: "Gate 2" }],
])("the mouse wheel scrolls the page also over %s", async (_, item) => {
  const page = show("klor.container", {
    scrollable: "vertical",
    height: 300,
    items: [item, { xtype: "klor.container", height: 900 }],
  });
  // The selector fits either case: the text area itself, or the heading row of the grid.
  await userEvent.wheel(page.element.querySelector("textarea, .x-grid-header")!, { delta: { y: 200 } });
  await vi.waitFor(() => expect(page.getScrollable()!.getPosition().y).toBeGreaterThan(0));
});

it("take null for none, and keep what scripts put on them", () => {
  expect(troublesOfScripts("com.tarvonel.client.ui.components")).toEqual([]);
});

describe("a button", () => {
  // The numbers are the pixels that the finger goes beyond the right edge, whether it comes back,
  // and the expected taps. Up to 20 pixels outside still count as on the button.
  it.each([
    ["on its edge", 20, 0, 1],
    ["just outside its reach", 21, 0, 0],
    ["outside, but lifted inside", 300, -150, 1],
  ])("is tapped by a finger that goes %s", async (_where, out, back, taps) => {
    const handler = vi.fn();
    const button = show("klor.button", { text: "Save", handler, left: 40, top: 40 });
    button.show();
    const { right, y } = button.element.getBoundingClientRect();
    touch("pointerdown", button.element, right - 5, y + 5);
    touch("pointermove", window, right + out, y + 5);
    // `back` matters only as zero or not. In the last case the finger is lifted at 300 - 300 - 5 =
    // -5, which is 5 pixels inside the edge.
    touch("pointerup", window, right + out + (back ? -out - 5 : 0), y + 5);
    // The handler runs a moment after the finger is lifted, not within the event, hence the pause
    // before the count.
    expect(handler).not.toHaveBeenCalled();
    await pause(15);
    expect(handler).toHaveBeenCalledTimes(taps);
  });

  it("may be a class of its own, whose body says what a tap does", async () => {
    const base = KLOR.getClass("com.tarvonel.client.ui.components.modern.controls.impl.KLORButton")!;
    const taps: string[] = [];
    const handlerOf = (text: string) => ({ text, handler: () => taps.push(text) });
    const refresh = KLOR.Package("com.example").Class("Refresh", base, handlerOf("Refresh"));
    // This class extends `Refresh`, and its handler has to replace the inherited one: a tap on it
    // adds "Refresh all" and not "Refresh" as well.
    KLOR.Package("com.example").Class("RefreshAll", refresh, handlerOf("Refresh all"));
    for (const name of ["Refresh", "RefreshAll"]) {
      await userEvent.click(show(`com.example.${name}` as "klor.button", {}).element);
    }
    await expect.poll(() => taps).toEqual(["Refresh", "Refresh all"]);
  });

  it("has the colours that people let their system choose, and keeps its icon", async () => {
    const choose = (...features: { name: string; value: string }[]) =>
      cdp().send("Emulation.setEmulatedMedia" as never, { features } as never);
    // Called without features, `choose` ends the emulation, so that later tests see the usual
    // colours even if this one fails.
    onTestFinished(() => choose());
    await choose({ name: "forced-colors", value: "active" }, { name: "prefers-color-scheme", value: "dark" });
    const { element } = show("klor.button", { text: "Delete", iconCls: "icon-trashcan" });
    const [button, icon] = [element, element.querySelector(".x-button-icon")!].map((part) => getComputedStyle(part));
    expect(button!.backgroundColor).toBe("rgb(0, 0, 0)");
    // The icon is a shape filled with its background colour. Forced colours replace backgrounds,
    // so without a rule of its own it would vanish into the button.
    expect(icon!.backgroundColor).toBe(button!.color);
    expect(button!.color).not.toBe("rgb(0, 0, 0)");
  });

  // Both ends of the swipe lie within the 300 pixels of the button, so only the 200 pixels between
  // them tell it from a tap.
  it("is not tapped by a finger that swipes across it", async () => {
    const handler = vi.fn();
    const { element } = show("klor.button", { text: "Sign Out", handler, width: 300 });
    const { x, y } = element.getBoundingClientRect();
    touch("pointerdown", element, x + 50, y + 5);
    touch("pointerup", window, x + 250, y + 5);
    await pause(15);
    expect(handler).not.toHaveBeenCalled();
  });

  it("answers to the keyboard, and to nobody while it is disabled", async () => {
    const handler = vi.fn();
    const button = show("klor.button", { text: "Save", handler });
    button.element.focus();
    await userEvent.keyboard("{Enter}");
    button.disable();
    // The one call that is counted below is the one from the Enter key; this click must add none.
    button.element.click();
    expect(handler).toHaveBeenCalledTimes(1);
  });

  it("opens its menu, which goes with a choice, and needs entries for it", async () => {
    const handler = vi.fn();
    const button = show("klor.contextmenubutton", {});
    // Without entries there is nothing to open, so the button is disabled until `setMenuItems`
    // gives it some.
    expect(button.getDisabled()).toBe(true);
    button.setMenuItems([{ text: "Print", handler }]);
    const states: unknown[] = [];
    // The parent of an entry is the menu itself, whose opening and closing are recorded here in
    // order.
    button.getMenuItems()[0]!.parent!.on("transientState", ({ type }) => states.push(type));
    await userEvent.click(button.element);
    const entry = button.getMenuItems()[0]!.element;
    // The entry can take the focus only once the menu is visible.
    await vi.waitFor(() => expect(entry.checkVisibility()).toBe(true));
    entry.focus();
    await userEvent.keyboard("{Enter}");
    await vi.waitFor(() => expect(states).toEqual(["open", "close"]));
    expect(handler).toHaveBeenCalledTimes(1);
    await userEvent.click(button.element);
    await vi.waitFor(() => expect(states).toHaveLength(3));
    button.setMenuItems(null); // closes the menu, which would otherwise cover the screen
    await vi.waitFor(() => expect(states).toEqual(["open", "close", "open", "close"]));
  });

  it("carries out a quick tap in a menu that is still sliding in, and gets new entries when it closes", async () => {
    const handler = vi.fn();
    const button = show("klor.contextmenubutton", {});
    button.setMenuItems([{ text: "Print", handler }]);
    // Exchanges the entries while the menu is hiding, so the tapped entry may be gone before its
    // handler is due. The handler has to run all the same.
    button.getMenuItems()[0]!.parent!.on("hide", () => button.setMenuItems([{ text: "Print", handler }]));
    button.tap(new Event("click"));
    // The entry is touched at once, without waiting for the menu to come to rest.
    const entry = button.getMenuItems()[0]!.element;
    const { x, y } = entry.getBoundingClientRect();
    for (const type of ["pointerdown", "pointerup"]) touch(type, entry, x + 5, y + 5);
    // The click that a browser sends after a real touch. Pointer events and click together must
    // still run the handler only once.
    entry.dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 }));
    await vi.waitFor(() => expect(handler).toHaveBeenCalledOnce());
  });

  it("keeps its menu open when a busy device brings the click of the tap late", async () => {
    const button = show("klor.contextmenubutton", {});
    button.setMenuItems([{ text: "Print" }]);
    const { x, y } = button.element.getBoundingClientRect();
    // Within this test the name stands for the properties of the events and hides the function
    // `touch`.
    const touch = { bubbles: true, clientX: x + 5, clientY: y + 5, detail: 1 };
    for (const type of ["pointerdown", "pointerup"]) button.element.dispatchEvent(new PointerEvent(type, touch));
    const entry = button.getMenuItems()[0]!.element;
    await vi.waitFor(() => expect(entry.checkVisibility()).toBe(true));
    // By now the modal dialog covers the button, so the late click lands on the dialog. It belongs
    // to the tap that opened the menu and must not be taken for a tap beside it.
    document.querySelector("dialog:modal")!.dispatchEvent(new MouseEvent("click", touch));
    expect(entry.checkVisibility()).toBe(true);
  });

  it("in a set releases the others", async () => {
    const items = [{ text: "Day" }, { text: "Week" }];
    const heard: string[] = [];
    // Makes a listener for one kind of event, which notes the event together with the position of
    // the button in its set: "selected 1" is the second button.
    const tell = (event: string) => (button: Component) => heard.push(`${event} ${button.parent!.indexOf(button)}`);
    const listeners = { selected: tell("selected"), deselected: tell("deselected") };
    const set = show("klor.buttonset", { pressedIndices: [0], items, listeners });
    await userEvent.click(set.getAt(1)!.element);
    await vi.waitFor(() => expect(set.getPressedIndices()).toEqual([1]));
    // Sorted, because the test doesn't care which of the two events comes first.
    expect(heard.sort()).toEqual(["deselected 0", "selected 1"]);
  });
});

describe("a grid", () => {
  // The rows are out of order, so that sorting shows. The second field has a space, brackets and a
  // dot in its name, which must be taken literally and not as a path into the record.
  const data = [3, 1, 2].map((number) => ({ name: `Part ${number}`, "Price [EUR].net": number }));
  const columns = [
    { text: "Name", dataIndex: "name" },
    { text: "Price", dataIndex: "Price [EUR].net" },
  ];
  const grid = (settings: object = {}) => show("klor.grid", { data, columns, ...settings });
  const names = (shown: Component) =>
    [...shown.element.querySelectorAll(".x-row")].map((row) => row.textContent?.trim());

  it("is as high as its rows where it should not scroll", () => {
    const shown = grid({ autoHeight: true, itemHeight: 60 });
    const body = shown.element.querySelector<HTMLElement>(".x-rows")!;
    // Three rows of 60 pixels make 180, and an empty store leaves no height at all.
    expect(body.offsetHeight).toBe(180);
    shown.getStore()!.removeAll();
    expect(body.offsetHeight).toBe(0);
  });

  it("lets a renderer know its cell and its column", () => {
    const renderer = (value: unknown, _row: Model, _field: unknown, cell: HTMLElement, column: { text: string }) => {
      // The renderer gets the real cell, so a class it adds stays there, and what it returns
      // becomes the cell's content.
      cell.classList.add("own");
      return `${column.text}: ${value}`;
    };
    const shown = grid({ autoHeight: true, columns: [{ text: "Name", dataIndex: "name", renderer }] });
    expect(shown.element.querySelector(".x-row .x-cell.own")!.textContent).toBe("Name: Part 3");
  });

  it("sorts by a heading, whatever its field is called", async () => {
    const shown = grid({ autoHeight: true });
    const heading = () => shown.element.querySelectorAll(".x-grid-header button")[1]!;
    await userEvent.click(heading());
    // The first click sorts upwards and brings "Part 1" to the top; the second turns the order
    // round, and "Part 3" leads.
    expect(names(shown)[0]).toContain("Part 1");
    await userEvent.click(heading());
    expect(names(shown)[0]).toContain("Part 3");
  });

  it("is passed by Tab in one step for the box above its check marks, and one for all headings", async () => {
    const shown = grid({ autoHeight: true, checkColumn: true, checkAllLabel: "Select all" });
    shown.element.querySelector<HTMLElement>("[aria-label='Select all']")!.focus();
    // Tab goes from the box to the first heading, and the arrow moves on to "Price". The next Tab
    // leaves the headings altogether and reaches a row.
    await userEvent.keyboard("{Tab}{ArrowRight}");
    expect(document.activeElement?.textContent).toBe("Price");
    await userEvent.keyboard("{Tab}");
    expect(document.activeElement?.role).toBe("row");
  });

  it("offers to delete a row that is swiped to the left, if anybody wants to know", async () => {
    const tapped = vi.fn();
    const shown = grid({ autoHeight: true, listeners: { itemtap: tapped } });
    const rowAt = (index: number) => shown.element.querySelectorAll(".x-row")[index]!;
    // Pulls the second row 190 pixels to the left and returns the delete button, or null if none
    // was offered. The row is looked up for each swipe, since sorting can change which one is
    // second.
    const swipe = () => {
      const row = rowAt(1);
      const { right, y } = row.getBoundingClientRect();
      touch("pointerdown", row, right - 10, y + 10);
      touch("pointermove", window, right - 200, y + 10);
      touch("pointerup", window, right - 200, y + 10);
      row.dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 })); // as a mouse does
      return row.querySelector<HTMLElement>(".klor-grid-swipe-delete-button");
    };
    // Nobody listens to "deleterow" yet, so the swipe offers nothing.
    expect(swipe()).toBeNull();
    const heard = vi.fn();
    shown.on("deleterow", (_grid, index: number, _row, record: Model) => heard(index, record.get("name")));
    const button = swipe()!;
    const { x, y } = rowAt(0).getBoundingClientRect();
    // The button belongs to the second row only: a point in the row above must not hit it.
    expect(button.contains(document.elementFromPoint(x + 5, y + 5))).toBe(false);
    expect(button.getBoundingClientRect().y).toBeGreaterThanOrEqual(rowAt(1).getBoundingClientRect().y);
    // Sorting puts "Part 2" in second place, so an offer left there would delete the wrong row. It
    // has to go.
    shown.getStore()!.sort("name");
    expect(rowAt(1).querySelector("button")).toBeNull();
    // Without sorters the rows are back as 3, 1, 2, and the next swipe meets "Part 1" at index 1
    // again.
    shown.getStore()!.sort([]);
    await userEvent.click(swipe()!);
    await vi.waitFor(() => expect(heard.mock.calls).toEqual([[1, "Part 1"]]));
    await vi.waitFor(() => expect(document.querySelector(".klor-grid-swipe-delete-button")).toBeNull());
    // The click that ends each swipe must not count as a tap on the row.
    expect(tapped).not.toHaveBeenCalled();
  });

  it("has fields in its cells, which show and change their record, and go with it", async () => {
    const tapped = vi.fn();
    const shown = grid({
      autoHeight: true,
      columns: [
        { dataIndex: "name", widget: { xtype: "klor.field.text" } },
        { dataIndex: "used", widget: { xtype: "klor.field.checkbox" } },
        { dataIndex: "used", widget: { xtype: "klor.field.checkbox", readOnly: true } },
      ],
      listeners: { itemtap: tapped },
    });
    const store = shown.getStore()!;
    const record = store.getAt(0)!;
    // Each row has three inputs: 0 to 2 belong to the first row, and 3 to 5 to the second.
    const inputs = () => [...shown.element.querySelectorAll<HTMLInputElement>(".x-row input")];
    await userEvent.click(inputs()[1]!);
    // The editable box changes the record, the read-only box of the same field follows, and the
    // row itself hears no tap.
    expect([record.get("used"), inputs()[2]!.checked, tapped.mock.calls.length]).toEqual([true, true, 0]);
    await userEvent.click(inputs()[2]!);
    // A click on the read-only box changes nothing and goes through to the row as a tap.
    expect([record.get("used"), tapped.mock.calls.length]).toEqual([true, 1]);

    await userEvent.type(inputs()[0]!, "!");
    store.insert(0, { name: "New" });
    // The new row moves the record down by one, and its inputs from 0 to 3. The field must move
    // along without losing the focus or the text just typed.
    expect(document.activeElement).toBe(inputs()[3]);
    record.set("used", false);
    expect([inputs()[3]!.value, inputs()[4]!.checked]).toEqual(["Part 3!", false]);
    const field = byId(inputs()[3]!.closest(".x-field")!.id)!;
    store.remove(record);
    // A field lives as long as its record is in the store; otherwise every removed row would leave
    // its widgets behind.
    expect(field.isDestroyed).toBe(true);
  });

  it("keeps what stands in a field that is scrolled away before it was left", async () => {
    const data = Array.from({ length: 200 }, (_, index) => ({ name: `Part ${index}` }));
    const shown = grid({ data, height: 300, columns: [{ dataIndex: "name", widget: { xtype: "klor.field.text" } }] });
    await userEvent.fill(await vi.waitUntil(() => shown.element.querySelector("input")), "Pump");
    // Null leaves the horizontal position alone, and Infinity stands for the very end, far from
    // the row being edited.
    shown.getScrollable()!.scrollTo(null, Infinity);
    const last = () => shown.element.querySelector<HTMLInputElement>(".x-row:last-child input")?.value;
    await vi.waitFor(() => expect(last()).toBe("Part 199"));
    // Nobody has left the field, so no change was reported in the usual way. The value must reach
    // the record when its row is taken off the page.
    expect(shown.getStore()!.getAt(0)!.get("name")).toBe("Pump");
  });

  it("shows by check marks what is chosen", async () => {
    const shown = grid({ autoHeight: true, checkColumn: true, checkAllLabel: "Select all", mode: "MULTI" });
    const heard: unknown[] = [];
    shown.on("selectionchange", (_grid, records: Model[]) => heard.push(records.map((record) => record.get("name"))));
    const rows = shown.element.querySelectorAll(".x-row");
    // Chooses "Part 2", then "Part 3", then releases "Part 2" again, so that only the first row
    // stays checked.
    for (const index of [2, 0, 2]) await userEvent.click(rows[index]!.querySelector(".x-cell-check")!);
    expect([...rows].map((row) => row.querySelector("input")!.checked)).toEqual([true, false, false]);
    const all = shown.element.querySelector<HTMLInputElement>("[aria-label='Select all']")!;
    // One of three rows is chosen, so the box above them is neither checked nor empty.
    expect([all.checked, all.indeterminate]).toEqual([false, true]);
    await userEvent.click(all);
    expect([shown.getSelectionCount(), all.checked]).toEqual([3, true]);
    await userEvent.click(all);
    expect([shown.getSelectionCount(), all.indeterminate]).toEqual([0, false]);
    await userEvent.click(rows[0]!);
    shown.getStore()!.removeAll();
    // Each event names the records whose state has changed, not the whole selection: the third one
    // is "Part 2" being released. With no rows left, the box for all is disabled.
    expect([heard.slice(0, 3), heard.at(-1), all.disabled]).toEqual([
      [["Part 2"], ["Part 3"], ["Part 2"]],
      ["Part 3"],
      true,
    ]);
  });

  it.each([true, false])(
    "keeps its rows as high as two lines, however large letters are (autoHeight: %s)",
    async (autoHeight) => {
      // Far too long for two lines in a grid 500 pixels wide, so the text has to be cut off.
      const long = "A text that is much longer than its cell has room for. ".repeat(9);
      const shown = grid({ autoHeight, width: 500, data: [{ name: long }, { name: long }] });
      const device = document.documentElement.style;
      onTestFinished(() => void device.removeProperty("--type-text"));
      // The row height follows the height of a line: 75 / 36 and 50 / 24 are the same ratio, with
      // room for two lines in both cases.
      for (const [letters, height] of [
        ["24px / 36px", 75],
        ["16px / 24px", 50],
      ] as const) {
        device.setProperty("--type-text", `400 ${letters} sans-serif`); // as people set it on their tablet, at any time
        await vi.waitFor(() => {
          const [row, next] = shown.element.querySelectorAll(".x-row");
          const text = row!.querySelector(".x-lines")!;
          const lines = text.clientHeight / Number.parseFloat(getComputedStyle(text).lineHeight);
          // Measured from the top of one row to the top of the next, so that borders count, too.
          const distance = next!.getBoundingClientRect().y - row!.getBoundingClientRect().y;
          expect([Math.round(lines), distance]).toEqual([2, height]);
        });
      }
    },
  );

  it("folds up to its title", async () => {
    const shown = show("klor.collapsiblegrid", { title: "Parts", data, columns, collapsible: true, collapsed: true });
    const isOpen = () => shown.element.querySelector(".x-row")!.checkVisibility();
    expect(isOpen()).toBe(false);
    await userEvent.click(shown.getTitleBar()!.element);
    // The tap on the title shows the rows and also changes `collapsed` on the grid, where its
    // owner can read and store it.
    expect([isOpen(), shown.collapsed]).toEqual([true, false]);
  });
});

describe("a list", () => {
  const list = (settings: object) => {
    const data = Array.from({ length: 500 }, (_, index) => ({ text: `Row ${index}` }));
    return show("klor.list", { data, height: 300, flex: undefined, ...settings });
  };

  it("draws only the rows in view, and goes to the top with new ones", async () => {
    const shown = list({});
    await vi.waitFor(() => expect(shown.element.querySelector(".x-row")).toBeTruthy());
    // Drawing all 500 rows would be slow, so only those around the visible 300 pixels may exist.
    expect(shown.element.querySelectorAll(".x-row").length).toBeLessThan(20);
    const scroller = shown.getScrollable()!;
    // A row is 50 pixels high, so 5000 pixels down is row 100.
    scroller.scrollTo(0, 5000);
    await vi.waitFor(() => expect(shown.element.textContent).toContain("Row 100"));
    shown.getStore()!.setData([{ text: "New" }]);
    // A position kept from the old rows would make no sense for the new ones.
    expect(scroller.getPosition().y).toBe(0);
  });

  it("shows markup in a value as text, unless its template asks for markup", async () => {
    // The same value three times: plain and with `htmlEncode` its tags appear as text, encoded
    // once and not twice, while `markup` turns them into bold letters.
    const itemTpl = "{text}, {text:htmlEncode}, {text:markup}";
    const shown = list({ data: [{ text: "<b>5 bar</b>" }], itemTpl });
    await vi.waitFor(() => expect(shown.element.textContent).toBe("<b>5 bar</b>, <b>5 bar</b>, 5 bar"));
  });

  it("lets the keyboard in where it is, and by itself is as high as its rows", async () => {
    const shown = list({});
    shown.getScrollable()!.scrollTo(0, 5000);
    await vi.waitFor(() => expect(shown.element.textContent).toContain("Row 105"));
    const tabStop = () => shown.element.querySelector<HTMLElement>(".x-row[tabindex='0']");
    // The one row that Tab reaches has to be in view. If it stayed at the first row, the keyboard
    // would pull the list back to its top.
    await vi.waitFor(() => expect(tabStop()?.textContent).toContain("Row 100"));
    // Without scrolling of its own the list takes its natural height, two rows of 50 pixels, even
    // next to an item that claims the remaining space.
    const whole = { xtype: "klor.list", data: [{ text: "One" }, { text: "Two" }], disableContainerScrollable: true };
    const page = show("klor.verticalpanel", { items: [whole, { xtype: "klor.container", flex: 1 }] });
    expect(page.getAt(0)!.element.offsetHeight).toBe(100);
  });

  it("lets a row go soon after it was chosen, where it leads elsewhere", async () => {
    const shown = list({});
    const heard = vi.fn();
    shown.on("select", (_list, record: Model) => heard(record.get("text")));
    // The click fails as long as there is no row, and `waitFor` repeats it until it succeeds, so
    // exactly one click arrives.
    await vi.waitFor(() => shown.element.querySelector<HTMLElement>(".x-row")!.click());
    expect([heard.mock.calls, shown.getSelectionCount()]).toEqual([[["Row 0"]], 1]);
    // The choice is released by itself after a while, so that the same row can be chosen again on
    // return.
    await vi.waitFor(() => expect(shown.getSelectionCount()).toBe(0));
  });
});

describe("a toolbar", () => {
  it("has its title in the middle, whatever stands at its ends", () => {
    const bar = show("klor.toolbar", {
      title: "Product Lookup",
      items: [
        { text: "Cancel", docked: "left" },
        { text: "Add Selected", align: "right" },
      ],
    });
    // The middles come in the order of the page: the bar, "Cancel", the title, "Add Selected". The
    // two buttons differ in width, so a title centred merely between them would be off.
    const middles = [bar.element, ...bar.element.querySelectorAll("h2, button")].map((element) => {
      const { x, width } = element.getBoundingClientRect();
      return Math.round(x + width / 2);
    });
    const [whole, cancel, title, add] = middles;
    expect([title, cancel! < whole!, add! > whole!]).toEqual([whole, true, true]);
  });
});

describe("fields of half the width", () => {
  it("stand side by side", () => {
    const items = ["50%", "50%", undefined].map((width) => ({ xtype: "klor.field.text", width }));
    const fields = show("klor.fieldset", { items }).getInnerItems();
    const [one, two, three] = fields.map(({ element }) => element.getBoundingClientRect());
    // The second field starts at the right edge of the first, on the same line. The third has no
    // width set and fills a whole line, twice as wide as a half.
    expect([two!.y, two!.x, three!.width]).toEqual([one!.y, one!.right, one!.width * 2]);
  });
});

describe("a signature", () => {
  it("is a picture with the watermark, and nothing before somebody has signed", async () => {
    const pad = show("klor.signature", { width: 542, height: 180, waterMarkText: "WO-1" });
    expect(pad.getSignature()).toBeUndefined();
    const canvas = await vi.waitUntil(() => pad.element.querySelector("canvas"));
    // The canvas is smaller than the widget by 42 pixels in width and 2 in height: 542 by 180
    // gives 500 by 178.
    expect([canvas.width, canvas.height]).toEqual([500, 178]);
    const { x, y } = canvas.getBoundingClientRect();
    touch("pointerdown", canvas, x + 50, y + 50);
    touch("pointermove", canvas, x + 90, y + 80);
    touch("pointerup", canvas, x + 90, y + 80);
    expect(pad.getSignature()).toMatch(/^data:image\/png;base64,/);
    pad.clearSignature();
    // A cleared pad counts as unsigned again; an empty picture would pass for a signature.
    expect(pad.getSignature()).toBeUndefined();
  });

  it("can be typed by those who can't draw", async () => {
    const pad = show("klor.signature", { width: 342, height: 602 });
    await vi.waitUntil(() => pad.element.querySelector("canvas"));
    await userEvent.fill(pad.element.querySelector("input")!, "Anna Brandt");
    const picture = Object.assign(new Image(), { src: pad.getSignature() });
    // The picture has to be decoded before it can be drawn on the canvas.
    await picture.decode();
    const context = document.createElement("canvas").getContext("2d")!;
    context.drawImage(picture, 0, 0);
    // An untouched canvas consists of zeros only, so one value above zero proves that the name was
    // written.
    expect(context.getImageData(0, 0, 300, 150).data.some((part) => part > 0)).toBe(true);
    pad.clearSignature();
    expect(pad.getSignature()).toBeUndefined();
  });

  it("shows the end of its watermark on an upright phone, too", async () => {
    // The spaces leave no ink, so whatever is found on the canvas must come from the last
    // character.
    const pad = show("klor.signature", { width: 342, height: 602, waterMarkText: `${" ".repeat(60)}■` });
    const canvas = await vi.waitUntil(() => pad.element.querySelector("canvas"));
    const { data } = canvas.getContext("2d")!.getImageData(0, 0, 300, 600);
    expect(data.some((part) => part > 0)).toBe(true);
  });

  it("fills its place in a report also when it was given on an upright phone", async () => {
    const pad = show("klor.signature", { width: 342, height: 602 });
    const canvas = await vi.waitUntil(() => pad.element.querySelector("canvas"));
    const { x, y } = canvas.getBoundingClientRect();
    touch("pointerdown", canvas, x + 50, y + 560);
    touch("pointerup", canvas, x + 50, y + 560);
    const picture = Object.assign(new Image(), { src: pad.getSignature() });
    await picture.decode();
    // An upright canvas of 300 by 600 still has to give a picture of 300 by 150.
    expect([picture.width, picture.height]).toEqual([300, 150]);
    const context = document.createElement("canvas").getContext("2d")!;
    context.drawImage(picture, 0, 0);
    const isInked = (top: number) => context.getImageData(0, top, 300, 20).data.some((part) => part > 0);
    // The strips cover rows 80 to 99 and 105 to 124. If the whole canvas were merely shrunk to a
    // quarter, the dot from 560 would be at 140, below both of them.
    expect([isInked(80), isInked(105)]).toEqual([false, true]);
  });

  it.each([
    ["before the finger", [1, 2]],
    ["after it", [2, 1]],
  ])("is written by the finger that moves, when the hand lies on the glass %s", async (_when, order) => {
    const pad = show("klor.signature", { width: 642, height: 302 });
    const canvas = await vi.waitUntil(() => pad.element.querySelector("canvas"));
    const { x, y } = canvas.getBoundingClientRect();
    const [hand, finger] = [1, 2];
    // The hand rests at 500 and the finger starts at 50, and `order` decides which of them touches
    // the glass first.
    for (const id of order) touch("pointerdown", canvas, x + (id === hand ? 500 : 50), y + 100, id);
    // Only the finger moves, in ten steps of 20 pixels from 50 to 250.
    for (let step = 1; step <= 10; step++) touch("pointermove", canvas, x + 50 + 20 * step, y + 100, finger);
    const isInked = (from: number) => {
      const { data } = canvas.getContext("2d")!.getImageData(from, 0, 100, 300);
      return data.some((part) => part > 0);
    };
    // The line fills the first two strips. The third, from 450 to 549, holds the resting hand and
    // must stay empty.
    expect([isInked(40), isInked(150), isInked(450)]).toEqual([true, true, false]);
  });

  it("stays whole when the device is turned, and can go on wherever there is room then", async () => {
    const pad = show("klor.signature", { width: 342, height: 602 });
    const canvas = () => pad.element.querySelector("canvas")!;
    await vi.waitUntil(canvas);
    const draw = (from: number, to: number) => {
      const { x, y, height } = canvas().getBoundingClientRect();
      touch("pointerdown", canvas(), x + from, y + height - 40);
      touch("pointermove", canvas(), x + to, y + height - 20);
      touch("pointerup", canvas(), x + to, y + height - 20);
    };
    /** The left and right end of the drawing, in units of 20 pixels. */
    const extent = () => {
      const { width, height } = canvas();
      const { data } = canvas().getContext("2d")!.getImageData(0, 0, width, height);
      // Every fourth byte is the opacity of a pixel, at index 3, 7, 11 and so on; those above zero
      // are ink.
      const columns = [...data.keys()].filter((index) => index % 4 === 3 && data[index]! > 0);
      // Turns the index of a byte into a column: at a width of 300, index 4003 is pixel 1000,
      // which is column 100.
      const xs = columns.map((index) => ((index - 3) / 4) % width);
      return [xs.reduce((a, b) => Math.min(a, b)), xs.reduce((a, b) => Math.max(a, b))].map((x) => Math.round(x / 20));
    };
    const turn = async (width: number, height: number) => {
      pad.setWidth(width);
      pad.setHeight(height);
      // Waits until the canvas has its new size, which is again 42 and 2 pixels less than the
      // pad's; before that the drawing can't be measured.
      await vi.waitFor(() => expect([canvas().width, canvas().height]).toEqual([width - 42, height - 2]));
    };
    draw(40, 280);
    // Turned twice there and back, because a drawing that was scaled from its last state would
    // shrink or drift a little more each time.
    for (let turns = 0; turns < 2; turns++) {
      await turn(742, 302);
      // The upright canvas of 300 by 600 fits into 700 by 300 at half size, 150 wide, starting at
      // 275. So 40 becomes 275 + 20 = 295 and 280 becomes 415, in units of 20 about 15 and 21.
      expect(extent()).toEqual([15, 21]); // half as large, in the middle
      await turn(342, 602);
      expect(extent()).toEqual([2, 14]);
    }
    await turn(742, 302);
    // Beyond the middle part that the upright drawing fills, which ends at 425. New strokes must
    // be kept there, too, so the right end has to reach at least 25 * 20 = 500.
    draw(500, 600);
    expect(extent()[1]).toBeGreaterThanOrEqual(25);
  });
});

describe("folding sections", () => {
  it("take what is added into their inner panel", async () => {
    const panel = show("klor.accordionpanel", { title: "<b>Parts</b>", items: [{ xtype: "klor.label", text: "1" }] });
    const added = panel.add({ xtype: "klor.label", text: "2" });
    // The new label counts among the inner items next to the first, and is hidden with them until
    // the header is tapped.
    expect([panel.getInnerItems().length, added.element.checkVisibility()]).toEqual([2, false]);
    await userEvent.click(panel.getHeader().element);
    // The title is shown letter by letter, tags included, and not read as markup.
    expect([panel.getLabel().element.textContent, added.element.checkVisibility()]).toEqual(["<b>Parts</b>", true]);
  });
});
