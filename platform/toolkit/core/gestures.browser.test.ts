/*
 * Moves an emulated finger over a scrolling list and checks two results together: which gestures
 * are told, in order, and whether the browser has scrolled. Each case starts with a new list and
 * an empty record. The touches are awaited one by one, since each continues the one before.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { cdp } from "vitest/browser";
import { listenToGestures } from "./gestures.ts";

/** A list of 300 by 300 pixels that scrolls, and what is heard of a finger on it. */
let list: HTMLElement;
let heard: string[];
let lifetime: AbortController;

beforeEach(() => {
  heard = [];
  lifetime = new AbortController();
  list = document.createElement("div");
  list.style.cssText = "position: fixed; inset: 0 auto auto 0; width: 300px; height: 300px; overflow: auto";
  // The content is 1700 pixels taller than the list, so a finger that moves up has something to
  // scroll.
  list.append(Object.assign(document.createElement("div"), { style: "height: 2000px" }));
  document.body.append(list);
  const tell = (what: string) => () => void heard.push(what);
  // Drags aren't recorded, so the expected lists don't depend on how many are told.
  const gestures = { tap: tell("tap"), longpress: tell("longpress"), drag: () => {}, dragend: tell("dragend") };
  listenToGestures(list, { ...gestures, swipe: (direction) => heard.push(`swipe ${direction}`) }, lifetime.signal);
});

afterEach(() => {
  lifetime.abort();
  list.remove();
});

it.each<{ finger: string; hold?: number; by: [x: number, y: number]; tells: string[]; scrolls: boolean }>([
  { finger: "taps", by: [0, 0], tells: ["tap"], scrolls: false },
  { finger: "swipes", by: [-150, 5], tells: ["dragend", "swipe left"], scrolls: false },
  { finger: "scrolls", by: [0, -150], tells: ["dragend"], scrolls: true },
  { finger: "holds", hold: 900, by: [0, 0], tells: ["longpress", "tap"], scrolls: false },
  { finger: "holds and drags", hold: 900, by: [0, -150], tells: ["longpress", "dragend"], scrolls: false },
])("knows a finger that $finger", async ({ hold = 0, by: [x, y], tells, scrolls }) => {
  // The moves are stamped from the end of the hold, even if the pause takes longer.
  const start = Date.now() + hold;
  await touch("touchStart", start - hold, 200, 200);
  await pause(hold);
  // A finger that stays in place sends no moves. For [-150, 5], each step goes 15 pixels left and
  // half a pixel down, ending at 50, 205.
  for (let step = 1; step <= 10 && (x || y); step++) {
    await touch("touchMove", start + 16 * step, 200 + (x * step) / 10, 200 + (y * step) / 10);
    await pause(16);
  }
  await touch("touchEnd", start + 176);
  await pause(50);
  expect({ heard, scrolls: list.scrollTop > 0 }).toEqual({ heard: tells, scrolls });
});

const pause = (time: number) => new Promise((done) => setTimeout(done, time));

/** A true finger: events made by a script never scroll. It moves at its own pace, also on a busy machine. */
function touch(type: "touchStart" | "touchMove" | "touchEnd", time: number, x = 0, y = 0): Promise<unknown> {
  // Positions count from the outermost page, so the offset of the test's frame is added.
  const frame = window.frameElement?.getBoundingClientRect();
  const point = { x: x + (frame?.x ?? 0), y: y + (frame?.y ?? 0) };
  // The protocol wants seconds, and no points once the finger is lifted.
  return cdp().send(
    "Input.dispatchTouchEvent" as never,
    { type, timestamp: time / 1000, touchPoints: type === "touchEnd" ? [] : [point] } as never,
  );
}
