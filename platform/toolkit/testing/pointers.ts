import { onTestFinished, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import type { Field } from "#toolkit/toolkit";

const FRAME = 16;

/** A true finger: events made by a script never scroll. It moves at its own pace, also on a busy machine. */
export async function touch(type: "touchStart" | "touchMove" | "touchEnd", time: number, x = 0, y = 0): Promise<void> {
  if (type === "touchStart") await drawn();
  await send(type, time, type === "touchEnd" ? [] : [{ x, y }]);
}

interface Finger {
  id?: number;
  x: number;
  y: number;
}

/** All fingers that lie on the screen from now on. */
export function fingers(type: "touchStart" | "touchMove" | "touchEnd", ...points: Finger[]): Promise<void> {
  return send(type, Date.now(), points);
}

/** A true mouse with its left button. It, too, moves at its own pace. */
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

/** For the rest of a test no press is a long one, however late a busy machine brings the next move. */
export function preventLongPresses(): void {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
}

async function send(type: string, time: number, points: Finger[]): Promise<void> {
  const touchPoints = points.map(onScreen);
  await cdp().send("Input.dispatchTouchEvent" as never, { type, timestamp: time / 1000, touchPoints } as never);
}

/** The page under test stands in a frame, which may be shown smaller than it is. */
function onScreen(point: Finger): Finger {
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight);
  const scale = frame.width / innerWidth;
  return { ...point, x: frame.x + point.x * scale, y: frame.y + point.y * scale };
}

/** Until the screen shows what the page holds now: a finger scrolls what it touches there. */
async function drawn(): Promise<void> {
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
}

/** Moves a finger from where it lies, in ten steps. */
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

/** By key, as a click of a mouse may lead into the text. */
export async function openPicker(field: Field): Promise<void> {
  field.focus();
  await userEvent.keyboard("{Enter}");
}
