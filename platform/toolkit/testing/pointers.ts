import { onTestFinished, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import type { Field } from "#toolkit/toolkit";

const FRAME = 16;

/**
 * Sends a touch as from a real finger, since events created by a script never scroll. `time` sets its pace, even on a busy
 * machine.
 */
export async function touch(type: "touchStart" | "touchMove" | "touchEnd", time: number, x = 0, y = 0): Promise<void> {
  if (type === "touchStart") await drawn();
  await send(type, time, type === "touchEnd" ? [] : [{ x, y }]);
}

interface Finger {
  id?: number;
  x: number;
  y: number;
}

/** Sets the positions of all fingers on the screen. */
export function fingers(type: "touchStart" | "touchMove" | "touchEnd", ...points: Finger[]): Promise<void> {
  return send(type, Date.now(), points);
}

/** Sends an event as from a real mouse with its left button. `time` sets its pace, too. */
export async function mouse(
  type: "mousePressed" | "mouseMoved" | "mouseReleased",
  time: number,
  x: number,
  y: number,
): Promise<void> {
  const button = { button: "left", buttons: type === "mouseReleased" ? 0 : 1, clickCount: 1 };
  const event = { type, timestamp: time / 1000, ...button, ...onScreen({ x, y }) };
  await cdp().send("Input.dispatchMouseEvent" as never, event as never);
}

/** Prevents long presses until the end of the test, even if a busy machine is late with the next move. */
export function preventLongPresses(): void {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
}

async function send(type: string, time: number, points: Finger[]): Promise<void> {
  const touchPoints = points.map(onScreen);
  await cdp().send("Input.dispatchTouchEvent" as never, { type, timestamp: time / 1000, touchPoints } as never);
}

/** Converts a position in the tested page to one on the screen: the page is in a frame, which may be scaled down. */
function onScreen(point: Finger): Finger {
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight);
  const scale = frame.width / innerWidth;
  return { ...point, x: frame.x + point.x * scale, y: frame.y + point.y * scale };
}

/** Resolves once the screen is up to date with the page, since a finger scrolls whatever is on the screen. */
async function drawn(): Promise<void> {
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
}

/** Moves a finger that is on the screen, in ten steps. */
export async function drag(start: number, [x, y]: [number, number], by: [x: number, y: number]): Promise<void> {
  for (let step = 1; step <= 10; step++) {
    await touch("touchMove", start + FRAME * step, x + (by[0] * step) / 10, y + (by[1] * step) / 10);
    await pause(FRAME);
  }
}

/** Swipes sideways over the middle of an element. */
export async function swipe(element: Element, by: number): Promise<void> {
  const { x, y, width, height } = element.getBoundingClientRect();
  const middle: [number, number] = [x + width / 2 - by / 2, y + height / 2];
  await drawn();
  const start = Date.now();
  await touch("touchStart", start, ...middle);
  await drag(start, middle, [by, 0]);
  await touch("touchEnd", start + 11 * FRAME);
  await pause(50);
}

export function pause(time: number): Promise<unknown> {
  return new Promise((done) => setTimeout(done, time));
}

/** Opens the picker by key, since a mouse click may put the cursor into the text instead. */
export async function openPicker(field: Field): Promise<void> {
  field.focus();
  await userEvent.keyboard("{Enter}");
}
