/*
 * Drives lists and a grid in the browser and checks that touches, selection and keyboard focus
 * follow the records while the store changes beneath them. Each case adds a view to the viewport,
 * polls until its rows are drawn, and only then touches, focuses or replaces data. Measuring or
 * focusing earlier would find no row.
 */
import { html } from "lit-html";
import { afterEach, beforeAll, expect, it } from "vitest";
import "#lib/framework";
import { Container } from "../core/container.ts";
import { viewport } from "../core/viewport.ts";
import { Store } from "../data/store.ts";
import { pause, touch } from "../testing/pointers.ts";
import { applyLook } from "../theme/look.ts";
import "../theme/structure.ts";
import { Grid } from "./grid.ts";
import { List } from "./list.ts";

beforeAll(applyLook);
afterEach(() => viewport().removeAll());

// Both cases put a new record at index 0. The view compares the `__identity` of the pressed record
// with that of the clicked one, so Anna read anew still matches, while a click on Clara is stopped
// before it can select.
it.each([
  ["chooses what it has touched, though that was read anew", "Anna", ["Anna"]],
  ["chooses nobody who has come under the finger meanwhile", "Clara", []],
])("%s", async (_, next, expected) => {
  const chosen: unknown[] = [];
  const store = Store.create({ data: [{ Id: "Anna" }] });
  const select = (_list: unknown, { data }: { data: { Id?: unknown } }) => chosen.push(data.Id);
  const list = viewport().add<List>(List.create({ store, itemTpl: "{Id}", height: 300, listeners: { select } }));
  await expect.poll(() => list.element.querySelector(".x-row")).toBeTruthy();
  const { x, y } = list.element.querySelector(".x-row")!.getBoundingClientRect();
  const start = Date.now();
  await touch("touchStart", start, x + 20, y + 20);
  // The finger is still down here, so the view has already remembered the old Anna as pressed.
  store.setData([{ Id: next }]);
  await pause(50);
  await touch("touchEnd", start + 100);
  // A fixed wait, since polling for an empty list would succeed at once and miss a selection that
  // comes late.
  await pause(100);
  expect(chosen).toEqual(expected);
});

it("leaves the keyboard with its row, though that was read anew and others have come above it", async () => {
  const people = (...names: string[]) => names.map((Id) => ({ Id }));
  const store = Store.create({ data: people("Anna", "Ben", "Clara") });
  const list = viewport().add<List>(List.create({ store, itemTpl: "{Id}", height: 300 }));
  await expect.poll(() => list.element.querySelectorAll(".x-row")).toHaveLength(3);
  list.focusRow(1);
  const focused = () => document.activeElement?.textContent?.trim();
  expect(focused()).toBe("Ben");
  // Ben moves from index 1 to 2. The view finds him by identity and focuses his row during the
  // refresh, so the next check needs no polling.
  store.setData(people("Alice", "Anna", "Ben", "Clara"));
  expect(focused()).toBe("Ben");
});

it("keeps the row in sight that an arrow key leads to, also where the page scrolls and not the list", async () => {
  const store = Store.create({ data: [{ Id: "Anna" }, { Id: "Ben" }] });
  const list = Grid.create({ store, columns: [{ text: "Name", dataIndex: "Id" }], autoHeight: true });
  const page = viewport().add(Container.create({ scrollable: "vertical", height: 60, items: [list] }));
  await expect.poll(() => list.element.querySelectorAll(".x-row")).toHaveLength(2);
  list.focusRow(0);
  // The event must start at the focused row, as keys from controls within a row are ignored, and
  // must bubble to reach the listener on the rows' parent.
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true }));
  const [row, frame] = [document.activeElement!, page.element].map((element) => element.getBoundingClientRect());
  expect(row!.bottom).toBeLessThanOrEqual(frame!.bottom + 1);
});

it("leads the keyboard to the row above when the last one goes, with the sign that has removed it", async () => {
  const store = Store.create({ data: [{ Id: "Anna" }, { Id: "Ben" }] });
  const itemTpl = ({ Id }: { Id?: unknown }) => html`${Id}<button>Remove</button>`;
  const list = viewport().add<List>(List.create({ store, itemTpl, height: 300 }));
  await expect.poll(() => list.element.querySelectorAll(".x-row")).toHaveLength(2);
  list.element.querySelectorAll<HTMLElement>(".x-row button")[1]!.focus();
  // The focused button goes with row 1, so the view focuses the row at min(1, 1 - 1) = 0.
  store.removeAt(1);
  expect(document.activeElement).toBe(list.element.querySelector(".x-row"));
});

it.each([
  ["", {}],
  [" in its group", { groupField: "name" }],
])("leads a finger that slides along the alphabet to the first row behind its letter%s", async (_, order) => {
  // H is left out on purpose: I1 is the first row behind it.
  const data = [..."AÄBCDEFGIKLMNOPRSTUVWZ"].flatMap((letter) => [1, 2, 3].map((digit) => ({ name: letter + digit })));
  const store = Store.create({ data, sorters: [{ property: "name" }], ...order });
  const settings = { store, itemTpl: "{name}", indexBar: true, grouped: "groupField" in order, height: 400 };
  const list = viewport().add<List>(List.create(settings));
  await expect.poll(() => list.element.querySelector(".x-row")).toBeTruthy();
  const bar = list.element.querySelector(".x-index-bar")!.getBoundingClientRect();
  const start = Date.now();
  await touch("touchStart", start, bar.x + 16, bar.y + 1);
  // Of 26 equal steps, H spans 7 to 8, so 7.5 is its middle.
  await touch("touchMove", start + 50, bar.x + 16, bar.y + (bar.height / 26) * 7.5); // on the H
  await touch("touchEnd", start + 100);
  const top = list.viewElement.getBoundingClientRect().y;
  // Rows above the view may be drawn too, so the first one in the document needn't be visible. The
  // extra pixel excludes a row that ends right at the top edge.
  const isInSight = (row: Element) => row.getBoundingClientRect().bottom > top + 1;
  await expect.poll(() => [...list.element.querySelectorAll(".x-row")].find(isInSight)?.textContent?.trim()).toBe("I1");
});
