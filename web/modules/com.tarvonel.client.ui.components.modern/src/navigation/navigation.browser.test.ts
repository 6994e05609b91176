/*
 * Checks in a real browser the widgets that lead through several panels: tabs and cards, a long
 * page whose sections have links, and a bar with three parts. Each case builds its widget with
 * show, acts on it by method calls, clicks, keys or scrolling, and reads the result from the
 * widget or the DOM. What may come a moment later is awaited with vi.waitFor, the rest has to be
 * true at once. The widgets are prepared once, and the screen is cleared after each case.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { KLOR } from "#lib/utils";
import type { Component, Panel } from "#toolkit/toolkit";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

beforeAll(prepareWidgets);
afterEach(clearScreen);

const card = (title: string) => ({ xtype: "klor.container", title, itemId: title, html: title });
/**
 * The :scope > part takes the panel's own inner element and not that of a component nested in it.
 */
const shownIn = (panel: Component) => panel.element.querySelector(":scope > .x-inner")!;

describe("tabs", () => {
  it("change with a tap, a push and a pop", async () => {
    const tabs = show("klor.tabs", { items: [card("A"), card("B")] });
    await userEvent.click(tabs.getTab(tabs.getAt(1)!)!.element);
    await vi.waitFor(() => expect(tabs.getIndex()).toBe(1));
    // With true as second argument the card is added but not shown, so the index stays at 1.
    // Without it, D is shown as the fourth card, at index 3.
    tabs.push(card("C"), true);
    expect(tabs.getIndex()).toBe(1);
    tabs.push(card("D"));
    expect(tabs.getIndex()).toBe(3);
    tabs.pop();
    await vi.waitFor(() => expect([tabs.getActiveItem()!.getItemId(), tabs.getInnerItems().length]).toEqual(["C", 3]));
  });

  // The two types differ in what they do when the active card is destroyed: tabs go to B at once,
  // sliding cards keep A until they move on.
  it.each([["klor.tabs", "B", ["B", "C"]] as const, ["klor.slidingcards", "A", ["A", "B", "C"]] as const])(
    "of %s show %s after the first was taken away",
    async (type, active, cards) => {
      const panel = show(type, { items: [card("A"), card("B"), card("C")] });
      panel.getAt(0)!.destroy();
      const names = () => panel.getInnerItems().map((item) => item.getItemId());
      expect([panel.getActiveItem()?.getItemId(), names()]).toEqual([active, cards]);
      // The last index is 1 for the tabs (B, C) and 2 for the sliding cards (A, B, C). Both lead
      // to C, and after that A must be gone from the list.
      panel.setIndex(panel.getInnerItems().length - 1);
      await vi.waitFor(() => expect(names()).toEqual(["B", "C"]));
    },
  );
});

describe("cards", () => {
  it("are told that they come and go, also when they go for good", async () => {
    const cards = show("klor.cards", { items: ["a", "b"].map((itemId) => ({ xtype: "klor.card", itemId })) });
    const heard: string[] = [];
    // The handlers are put on the finished cards, so nothing that happened while they were built
    // gets into the list.
    for (const item of cards.getInnerItems()) {
      Object.assign(item, {
        onShow: () => heard.push(`${item.getItemId()} comes`),
        onHide: () => heard.push(`${item.getItemId()} goes`),
      });
    }
    cards.setIndex(1);
    await vi.waitFor(() => expect(heard).toEqual(["a goes", "b comes"]));
    cards.getAt(1)!.destroy();
    // Read without waiting: the card has to be told within destroy itself.
    expect(heard.at(-1)).toBe("b goes");
  });
});

describe("long content", () => {
  it("has links to its sections, also to those that come later or get another name", async () => {
    const html = '<div style="height: 900px"></div>';
    // The empty title becomes undefined, which makes a section without a name.
    const sections = ["One", "", "Three"].map((title) => ({ xtype: "klor.panel", title: title || undefined, html }));
    const nav = show("klor.navcontainer", { items: [...sections] });
    // Renames the panel while it is being set up, so its link has to show the later name.
    const listeners = { initialize: (panel: Panel) => panel.setTitle("Zero (0)") };
    nav.insertPanel(0, { xtype: "klor.panel", title: "Zero", html, listeners });
    nav.query<Panel>("klor.panel")[1]!.setTitle("One (2)");
    const links = nav.getHeaderPanel().getInnerItems();
    expect(links.map((link) => link.element.textContent?.trim())).toEqual(["Zero (0)", "One (2)", "Three"]);
    await userEvent.click(links[2]!.element);
    // Links and sections don't share their indexes: the section without a title has no link, so
    // the third link belongs to the fourth panel.
    const third = nav.element.querySelectorAll(".klor-nav-sections .x-panel")[3]!;
    await vi.waitFor(() => expect(Math.abs(third.getBoundingClientRect().y)).toBeLessThan(20));

    const current = () => nav.element.querySelector("[aria-current]")?.textContent;
    expect(current()).toBe("Three");
    const content = nav.element.querySelector(".klor-nav-sections > .x-inner")!;
    // A scroll by script sends no wheel event, so the case sends the one that a user's wheel would
    // cause.
    content.dispatchEvent(new WheelEvent("wheel"));
    content.scrollTo({ top: 0 });
    await vi.waitFor(() => expect(current()).toBe("Zero (0)"));

    const { innerElement: column } = nav.getHeaderPanel();
    column.scrollTo({ left: 100 }); // as far as on the upright tablet
    expect(column.scrollLeft).toBe(0);
  });

  it.each([
    [0, "One"],
    [1500, "Two"], // this section fills more than half of the screen
    [1850, "Three"],
    [Number.MAX_SAFE_INTEGER, "Five"], // this section can't be scrolled to the upper edge
  ])("marks what is read at its upper edge, after %d pixels: %s", async (top, title) => {
    // Without any gaps the sections begin at 0, 900, 1800, 2700 and 2800 and end at 2900. With 600
    // pixels in view, scrolling ends at about 2300, where Three still lies at the upper edge, yet
    // Five has to be marked.
    const sections = { One: 900, Two: 900, Three: 900, Four: 100, Five: 100 };
    const items = Object.entries(sections).map(([title, height]) => ({ xtype: "klor.panel", title, height }));
    const nav = show("klor.navcontainer", { items, height: 600 });
    nav.element.querySelector(".klor-nav-sections > .x-inner")!.scrollTo({ top });
    await vi.waitFor(() => expect(nav.element.querySelector("[aria-current]")?.textContent).toBe(title));
  });

  it.each([
    ["its first field that can be edited", true, "Edited", "B"],
    ["a section without one", true, "Read", "Read"],
    ["the section on a tablet, where a field would bring up a keyboard", false, "Edited", "Edited"],
  ])("takes the keyboard to %s", async (_place, isLaptop, title, name) => {
    vi.spyOn(KLOR.getClient(), "isLaptop").mockReturnValue(isLaptop);
    // A is read-only wherever it occurs. So "Edited" has to pass over A and stop at B, while
    // "Read" has no field to offer and takes the focus itself.
    const field = (label: string, readOnly: boolean) => ({ xtype: "klor.field.text", label, readOnly });
    const nav = show("klor.navcontainer", {
      items: [
        { xtype: "klor.panel", title: "Read", items: [field("A", true)] },
        { xtype: "klor.panel", title: "Edited", items: [field("A", true), field("B", false), field("C", false)] },
      ],
    });
    const links = nav.getHeaderPanel().getInnerItems();
    links.find((link) => link.element.textContent === title)!.element.focus();
    await userEvent.keyboard("{Enter}");
    // A field is recognized by its label and a section by its title, so one check serves all three
    // cases.
    await expect.element(page.elementLocator(document.activeElement!)).toHaveAccessibleName(name);
  });

  it("keeps a bar with three parts", () => {
    const bar = show("klor.headerbar", { leftItem: { xtype: "klor.button", text: "Back" }, centerItem: "Order" });
    // The new item replaces "Order" in the middle; had it been added, the text would be longer.
    bar.setCenterItem("Visit");
    expect(shownIn(bar).textContent).toBe("BackVisit");
  });
});
