import { afterEach, beforeAll, expect, it } from "vitest";
import "#lib/framework";
import { viewport } from "../core/viewport.ts";
import { Store } from "../data/store.ts";
import { pause, touch } from "../testing/finger.ts";
import { wearLook } from "../theme/look.ts";
import "../theme/structure.ts";
import { List } from "./list.ts";

beforeAll(wearLook);
afterEach(() => viewport().removeAll());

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
  store.setData([{ Id: next }]);
  await pause(50);
  await touch("touchEnd", start + 100);
  await pause(100);
  expect(chosen).toEqual(expected);
});
