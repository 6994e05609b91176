/**
 * Gestures of a finger, a pen or a mouse, all reported alike. Each callback gets the event that began the touch, except `drag`
 * and `dragend`, which get the latest one.
 */

export type Direction = "left" | "right" | "up" | "down";

export interface Gestures {
  /** The finger was lifted where it began. Also comes after a long press, for which some devices send no "click". */
  tap?(event: PointerEvent): void;
  swipe?(direction: Direction, event: PointerEvent): void;
  /** The finger was held still for a while. If it moves after that, it drags, even where it would otherwise scroll. */
  longpress?(event: PointerEvent): void;
  /** Return false to refuse the drag. `move` shows the direction in which it begins. */
  dragstart?(event: PointerEvent, move: Move): unknown;
  drag?(move: Move, event: PointerEvent): void;
  /** Comes after every drag. If the system has interrupted it, the event's type is "pointercancel". */
  dragend?(move: Move, event: PointerEvent): void;
}

/** Pixels from where the touch began. */
export interface Move {
  x: number;
  y: number;
}

const LONG_PRESS = 800;
const SWIPE = { distance: 60, duration: 600 };
/** Pixels. An unsteady hand moves less than this. */
const THRESHOLD = 8;

/** Fingers can still scroll up and down. For drags in these directions, the element needs its own `touch-action`. */
export function listenToGestures(element: HTMLElement, gestures: Gestures, signal: AbortSignal): void {
  if (gestures.swipe || gestures.drag) element.style.touchAction ||= "pan-y";
  let isHeld = false;
  const hold = (start: PointerEvent) => {
    isHeld = true;
    gestures.longpress?.(start);
  };
  const keepFromScrolling = (move: TouchEvent) => isHeld && move.preventDefault();
  const followMoves = (target: HTMLElement) =>
    target.addEventListener("touchmove", keepFromScrolling, { signal, passive: false });
  const begin = (start: PointerEvent) => {
    isHeld = false;
    if (start.isPrimary && start.button === 0) follow(element, gestures, start, hold, signal);
    // the touched element gets the moves even if it has been removed since, and then this element doesn't hear of them
    if (gestures.longpress && gestures.drag) followMoves(start.target as HTMLElement);
  };
  element.addEventListener("pointerdown", begin, { signal });
  // browsers would drag selected text instead, and report no more moves of the mouse
  if (gestures.drag) element.addEventListener("dragstart", (event) => event.preventDefault(), { signal });
  if (gestures.longpress) preventMenu(element, signal);
  if (gestures.longpress && gestures.drag) followMoves(element);
}

/** Whether the latest input was a touch on an element that listens to long presses. */
let isForUs = false;
const forgetTouch = () => {
  isForUs = false;
};
const onMenu = (menu: Event) => isForUs && menu.preventDefault();

/**
 * Keeps the browser from opening its own menu after a long touch. Some browsers open it only when the finger is lifted, above
 * whatever has appeared by then.
 */
function preventMenu(element: HTMLElement, signal: AbortSignal): void {
  const onTouch = ({ pointerType }: PointerEvent) => {
    isForUs ||= pointerType !== "mouse";
  };
  element.addEventListener("pointerdown", onTouch, { signal });
  // always the same functions, so that the window adds each of them only once
  for (const input of ["pointerdown", "keydown"]) window.addEventListener(input, forgetTouch, { capture: true });
  window.addEventListener("contextmenu", onMenu, { capture: true });
}

/**
 * Swallows the click with which the current touch ends, or lets only one element have it. The returned signal aborts with the
 * next touch, when clicks count again.
 */
export function swallowClick(owner?: HTMLElement): AbortSignal {
  const touch = new AbortController();
  const swallow = (click: MouseEvent) => {
    if (click.detail === 0 || owner?.contains(click.target as Node)) return;
    click.stopPropagation();
    click.preventDefault(); // check boxes and links react even without a listener
  };
  window.addEventListener("click", swallow, { capture: true, signal: touch.signal });
  window.addEventListener("pointerdown", () => touch.abort(), { capture: true, once: true });
  return touch.signal;
}

function follow(
  element: HTMLElement,
  gestures: Gestures,
  start: PointerEvent,
  hold: (start: PointerEvent) => void,
  signal: AbortSignal,
): void {
  let isDragging = false;
  let isRefused = false;
  let move: Move = { x: 0, y: 0 };
  const holding = setTimeout(hold, LONG_PRESS, start);
  const touch = new AbortController();
  const ends = AbortSignal.any([signal, touch.signal]);
  ends.addEventListener("abort", () => clearTimeout(holding));
  const moveOf = (event: PointerEvent): Move => ({
    x: event.clientX - start.clientX,
    y: event.clientY - start.clientY,
  });
  const isOther = ({ pointerId }: PointerEvent) => pointerId !== start.pointerId;
  const onMove = (event: PointerEvent) => {
    if (isOther(event)) return;
    move = moveOf(event);
    if (!isDragging && Math.hypot(move.x, move.y) > THRESHOLD) {
      clearTimeout(holding);
      isDragging = true;
      isRefused = gestures.dragstart?.(start, move) === false;
      if (gestures.drag && !isRefused && element.isConnected) element.setPointerCapture(event.pointerId);
    }
    if (isDragging && !isRefused) gestures.drag?.(move, event);
  };
  const onEnd = (event: PointerEvent) => {
    if (isOther(event)) return;
    touch.abort();
    const isLifted = event.type === "pointerup";
    if (isLifted) move = moveOf(event);
    if (isDragging && !isRefused) gestures.dragend?.(move, event);
    if (!isLifted) return;
    if (!isDragging) gestures.tap?.(start);
    const direction = swipeOf(move, event.timeStamp - start.timeStamp);
    if (direction) gestures.swipe?.(direction, start);
  };
  window.addEventListener("pointermove", onMove, { signal: ends });
  window.addEventListener("pointerup", onEnd, { signal: ends });
  window.addEventListener("pointercancel", onEnd, { signal: ends });
}

function swipeOf({ x, y }: { x: number; y: number }, duration: number): Direction | undefined {
  const isSideways = Math.abs(x) > Math.abs(y);
  if (duration > SWIPE.duration || Math.max(Math.abs(x), Math.abs(y)) < SWIPE.distance) return undefined;
  if (isSideways) return x < 0 ? "left" : "right";
  return y < 0 ? "up" : "down";
}
