/*
 * Sends touches and mouse input to a scrolling list and compares what its gesture callbacks
 * report, in order, with what is expected. Each test starts with a new list, an empty record and a
 * new signal, which the hooks set up and end. The last test dispatches its own events instead and
 * looks only at whether the context menu is refused.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { drag, mouse, pause, preventLongPresses, touch } from "../testing/pointers.ts";
import { listenToGestures } from "./gestures.ts";

/** A list of 300 by 300 pixels that scrolls, and the gestures that it reports. */
let list: HTMLElement;
let heard: string[];
let lifetime: AbortController;

beforeEach(() => {
  heard = [];
  lifetime = new AbortController();
  list = document.createElement("div");
  list.style.cssText = "position: fixed; inset: 0 auto auto 0; width: 300px; height: 300px; overflow: auto";
  list.append(Object.assign(document.createElement("div"), { style: "height: 2000px" }));
  document.body.append(list);
  const tell = (what: string) => () => void heard.push(what);
  // `drag` records nothing but has to be there: only with it are pointers captured and the
  // browser's own dragging of text prevented.
  const gestures = { tap: tell("tap"), longpress: tell("longpress"), drag: () => {}, dragend: tell("dragend") };
  listenToGestures(list, { ...gestures, swipe: (direction) => heard.push(`swipe ${direction}`) }, lifetime.signal);
});

afterEach(() => {
  // Ends what a touch may have left behind on the window, and a long press that is still counting.
  lifetime.abort();
  list.remove();
});

it.each<{ finger: string; hold?: number; by: [x: number, y: number]; tells: string[]; scrolls: boolean }>([
  // has to come first: after other gestures, the browser may report this scroll to no element
  { finger: "scrolls", by: [0, -150], tells: ["dragend"], scrolls: true },
  { finger: "taps", by: [0, 0], tells: ["tap"], scrolls: false },
  { finger: "swipes", by: [-150, 5], tells: ["dragend", "swipe left"], scrolls: false },
  { finger: "holds", hold: 900, by: [0, 0], tells: ["longpress", "tap"], scrolls: false },
  { finger: "holds and drags", hold: 900, by: [0, -150], tells: ["longpress", "dragend"], scrolls: false },
])("knows a finger that $finger", async ({ hold = 0, by: [x, y], tells, scrolls }) => {
  // Times count from the end of the hold. After 900 ms, the lift comes 1076 ms after the touch
  // began, too late for a swipe (600 ms); without a hold it comes after 176 ms.
  const start = Date.now() + hold;
  await touch("touchStart", start - hold, 200, 200);
  await pause(hold);
  if (x || y) await drag(start, [200, 200], [x, y]);
  await touch("touchEnd", start + 176);
  await pause(50);
  const seen = () => ({ heard, scrolls: list.scrollTop > 0 });
  await vi.waitFor(() => expect(seen()).toEqual({ heard: tells, scrolls }));
});

it("follows the mouse also where text is selected, which browsers would carry away", async () => {
  list.firstElementChild!.textContent = "Northfield Dairy ".repeat(200);
  getSelection()!.selectAllChildren(list);
  preventLongPresses();
  const start = Date.now();
  await mouse("mousePressed", start, 200, 100);
  for (let way = 10; way <= 150; way += 10) await mouse("mouseMoved", start + way, 200 - way, 100);
  await mouse("mouseReleased", start + 160, 50, 100);
  await vi.waitFor(() => expect(heard).toEqual(["dragend", "swipe left"]));
});

it("keeps the browser's own menu for a long touch from what has come up by then, but not the one for a key", () => {
  const opensMenu = () => document.body.dispatchEvent(new PointerEvent("contextmenu", { cancelable: true }));
  const opens = ["touch", "mouse"].map((pointerType) => {
    // Made without `isPrimary`, so no gesture begins and no long press is timed; only the menu
    // handling reacts.
    list.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, pointerType }));
    return opensMenu();
  });
  expect(opens).toEqual([false, true]);
  list.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, pointerType: "touch" }));
  list.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, key: "ContextMenu" }));
  expect(opensMenu()).toBe(true);
});
