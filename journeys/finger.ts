import { setTimeout as wait } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";

/** Milliseconds, longer than the application needs to recognise a long touch. */
const HOLD = 900;
/** Milliseconds. A quicker touch in the same place counts as the second half of a double tap. */
const SECOND_TAP = 300;
const STEPS = 10;

let tapAtOnce: Locator["tap"] | undefined;
let lastTap = 0;

/**
 * Leaves a moment between two taps, as people do who mean both: the application takes quicker ones in the same place for a
 * double tap, and what a tap has set in motion comes to rest. Whoever wants a double tap says `dblclick`.
 */
export function tapAsPeopleDo(page: Page): void {
  if (tapAtOnce) return;
  const anyLocator = Object.getPrototypeOf(page.locator("html")) as Locator;
  tapAtOnce = anyLocator.tap;
  anyLocator.tap = async function (this: Locator, options) {
    await wait(lastTap + SECOND_TAP - Date.now());
    await tapAtOnce!.call(this, options);
    lastTap = Date.now();
  };
}

/**
 * Holds an appointment until it can be moved, and drops it this many pixels further down. Without a distance, only holds it.
 */
export async function holdAndDrag(page: Page, appointment: Locator, distance = 0): Promise<void> {
  await appointment.tap({ trial: true }); // waits until its day has stopped moving
  const { x, y } = await appointment.evaluate((bar) => {
    bar.scrollIntoView({ block: "center" }); // near an edge, the day would scroll under the finger
    const { x, y } = bar.getBoundingClientRect();
    const view = bar.closest(".calendar-view")!.getBoundingClientRect();
    return { x, y: Math.max(y, view.y) }; // an all-day appointment begins above the screen
  });
  await dragFrom(page, { x: x + 100, y: y + 20 }, distance);
}

/** Holds whatever is at this point, and drops it this many pixels further down. */
export function dragFrom(page: Page, from: Point, distance: number, hold = HOLD): Promise<void> {
  return draw(page, from, { x: 0, y: distance }, hold);
}

/** Swipes across the middle of the screen: to the left if the distance is negative. */
export function swipe(page: Page, distance: number): Promise<void> {
  const { width, height } = page.viewportSize()!;
  return draw(page, { x: (width - distance) / 2, y: height / 2 }, { x: distance, y: 0 });
}

interface Point {
  x: number;
  y: number;
}

async function draw(page: Page, from: Point, way: Point, hold = 0): Promise<void> {
  const screen = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", share = 0) =>
    screen.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: type === "touchEnd" ? [] : [{ x: from.x + way.x * share, y: from.y + way.y * share }],
    });
  await touch("touchStart");
  await page.waitForTimeout(hold);
  for (let step = 1; (way.x || way.y) && step <= STEPS; step++) await touch("touchMove", step / STEPS);
  await touch("touchEnd");
  await screen.detach();
}
