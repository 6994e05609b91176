/*
 * Builds a menu from one declared entry and taps it, to show that a handler class can do without
 * initializeHandler and gets the view given to initialize.
 */
import { expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import type { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { CalendarMenuNameInstance } from "./menu-items.ts";

it("takes an entry whose class only answers taps", () => {
  const view = {} as CalendarView;
  const tapped: unknown[] = [];
  class Entry {
    eventHandler(params: { view: CalendarView }): void {
      tapped.push(params.view);
    }
  }
  // The entry names its handler as a string, so the class must be registered first.
  KLOR.Package("test.menu").Class("Entry", Entry);
  const menu = new CalendarMenuNameInstance();
  const entry = { type: "klor.button", title: "Van stock", handler: "test.menu.Entry" };
  menu.initialize("CALENDAR_MENU_ITEMS", [{ data: [entry] }], { view });

  const [item] = menu.getMenuConfigItems();
  expect(item).toMatchObject({ xtype: "klor.button", text: "Van stock" });
  // Takes no arguments: buildItem has already bound the params.
  (item!["handler"] as () => void)();
  expect(tapped).toEqual([view]);
});
