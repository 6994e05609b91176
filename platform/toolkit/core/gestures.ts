/** What a finger, a pen or a mouse does beyond a tap, which is the browser's own "click". */

export type Direction = "left" | "right" | "up" | "down";

export interface Gestures {
  /** Gets the touch that began it. */
  swipe?(direction: Direction, event: PointerEvent): void;
  /** Held still for a while. The "click" that follows is still told. */
  longpress?(event: PointerEvent): void;
  /** False refuses the drag. */
  dragstart?(event: PointerEvent): unknown;
  drag?(move: { x: number; y: number }, event: PointerEvent): void;
  dragend?(move: { x: number; y: number }, event: PointerEvent): void;
}

const LONG_PRESS = 800;
const SWIPE = { distance: 60, duration: 600 };
/** Less than this is an unsteady hand. */
const THRESHOLD = 8;

export function listenToGestures(element: HTMLElement, gestures: Gestures, signal: AbortSignal): void {
  element.addEventListener("pointerdown", (start) => follow(element, gestures, start, signal), { signal });
}

function follow(element: HTMLElement, gestures: Gestures, start: PointerEvent, signal: AbortSignal): void {
  let isDragging = false;
  let isRefused = false;
  const hold = setTimeout(() => gestures.longpress?.(start), LONG_PRESS);
  const touch = new AbortController();
  const ends = AbortSignal.any([signal, touch.signal]);
  ends.addEventListener("abort", () => clearTimeout(hold));
  const moveOf = (event: PointerEvent) => ({ x: event.clientX - start.clientX, y: event.clientY - start.clientY });

  const onMove = (event: PointerEvent) => {
    const move = moveOf(event);
    if (!isDragging && Math.hypot(move.x, move.y) > THRESHOLD) {
      clearTimeout(hold);
      isDragging = true;
      isRefused = gestures.dragstart?.(start) === false;
      if (gestures.drag && !isRefused) element.setPointerCapture(event.pointerId);
    }
    if (isDragging && !isRefused) gestures.drag?.(move, event);
  };
  const onUp = (event: PointerEvent) => {
    touch.abort();
    const move = moveOf(event);
    if (isDragging && !isRefused) gestures.dragend?.(move, event);
    const direction = swipeOf(move, event.timeStamp - start.timeStamp);
    if (direction) gestures.swipe?.(direction, start);
  };
  window.addEventListener("pointermove", onMove, { signal: ends });
  window.addEventListener("pointerup", onUp, { signal: ends });
  window.addEventListener("pointercancel", () => touch.abort(), { signal: ends });
}

function swipeOf({ x, y }: { x: number; y: number }, duration: number): Direction | undefined {
  const isSideways = Math.abs(x) > Math.abs(y);
  if (duration > SWIPE.duration || Math.max(Math.abs(x), Math.abs(y)) < SWIPE.distance) return undefined;
  if (isSideways) return x < 0 ? "left" : "right";
  return y < 0 ? "up" : "down";
}
