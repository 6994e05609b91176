/*
 * Takes one store through adding, filtering, removing and destroying. The steps build on each
 * other, so their order matters.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type { Model } from "./model.ts";
import { findStore, Store } from "./store.ts";

it("answers what is shown, in its order, and tells what comes and goes until it ends", () => {
  const store = Store.create({
    storeId: "parts",
    data: [{ name: "b" }, { name: "c" }],
    sorters: [{ property: "name" }],
  });
  const names = (records = store.getData().items) => records.map((record) => record.get("name")).join("");
  const heard: string[] = [];
  for (const event of ["add", "remove"]) {
    // `names()` reads the store while the event fires, so the list must show the change by then.
    store.on(event, (_store, records: Model[]) => heard.push(`${event} ${names(records)} of ${names()}`));
  }
  store.add([{ name: "d" }, { name: "Ä" }]);
  const [first] = store.getData().items;
  store.filterBy((record) => record !== first);
  expect(names()).toBe("bcd");
  store.filter("name", "B");
  expect(names()).toBe("b");
  store.clearFilter();
  store.remove(first!);
  // The record has already left the store, so this fires no second "remove".
  store.remove(first!);
  expect(heard).toEqual(["add dÄ of Äbcd", "remove Ä of bcd"]);
  store.destroy();
  store.add({ name: "e" });
  // Still 2, since destroying the store has dropped its listeners.
  expect([heard.length, findStore("parts")]).toEqual([2, undefined]);
});
