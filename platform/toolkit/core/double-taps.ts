import { swallowClick } from "./gestures.ts";

/** Two taps can be a double tap only within this time and distance, in milliseconds and pixels. */
const FARTHEST = { time: 300, distance: 40 };
/**
 * Pixels. When people aim at a button that has just appeared in a title bar, their tap is at least this far from the last one.
 */
const SAME_SPOT = 8;
/** Milliseconds. Two taps in less time come from a trembling finger, and are never intended. */
const TREMOR = 120;
/** Elements that appear and disappear under a finger: dialogs, menus and screens. */
const LAYERS = ".x-floating, [data-layout='card'] > .x-component";
/**
 * A row takes a double tap for one tap, since one tap opens or ticks it. Controls count each tap, even within a row, and so do
 * the rolling values of a picker.
 */
const ROW = ".x-row";
const CONTROLS = "button, input, textarea, select, a, .x-expander:not([data-state='leaf']), .x-picker-values";

/**
 * Ignores the second tap of people who double-tap out of habit. They only mean the first tap. If the first tap has opened or
 * closed a dialog or a screen, or has moved what was tapped, the second tap is ignored, unless the element under the finger has
 * the class "x-second-tap", which allows quick taps.
 */
export function ignoreDoubleTaps(signal: AbortSignal): void {
  let last: ({ touch: PointerEvent } & Place) | undefined;
  const onTouch = (touch: PointerEvent) => {
    if (!touch.isTrusted) return; // only people tap out of habit
    const here = placeOf(touch.target as Element);
    const isMissed = last !== undefined && isUnmeant(touch, last.touch, spread(last, here));
    last = { ...(isMissed ? last! : here), touch }; // a third tap is compared with the first one, too
    if (!isMissed) return;
    touch.stopImmediatePropagation();
    touch.preventDefault();
    window.addEventListener("touchstart", holdSlider, { signal: swallowClick(), capture: true, passive: false });
  };
  window.addEventListener("pointerdown", onTouch, { signal, capture: true });
  const onKey = () => {
    last = undefined; // somebody who has pressed a key in between means both taps
  };
  window.addEventListener("keydown", onKey, { signal, capture: true });
}

interface Place {
  layer: Element | null;
  /** The control or row that was tapped, or the element itself if it is in none. */
  thing: Element;
  /** How far from the top of the screen it was at that time. */
  top: number;
}

function placeOf(target: Element): Place {
  const thing = target.closest(`${CONTROLS}, ${ROW}`) ?? target;
  return { layer: target.closest(LAYERS), thing, top: topOf(thing) };
}

function topOf(thing: Element): number {
  return thing.getBoundingClientRect().top;
}

/**
 * The distance within which a second tap is ignored; 0 if it counts. A title bar stays in place, but its buttons change with
 * the screen: "New" takes the place of "Save". A button that was only drawn again counts as the same one, since people tap
 * "back" twice to go back two screens.
 */
function spread(before: Place, now: Place): number {
  if (before.layer !== now.layer) return FARTHEST.distance;
  if (before.thing === now.thing) return now.thing.matches(ROW) ? FARTHEST.distance : 0;
  if (before.thing.checkVisibility()) return before.top === topOf(before.thing) ? 0 : FARTHEST.distance;
  return before.thing.matches("button") && signOf(before) !== signOf(now) ? SAME_SPOT : 0;
}

/** What people recognise a button by. The back button names another screen each time, but keeps its icon. */
function signOf({ thing }: Place): string | undefined {
  return thing.querySelector("[class*='icon-']")?.className || thing.ariaLabel || thing.textContent.trim();
}

/** Keeps a slider from jumping to the finger, which it does as soon as it is touched. */
function holdSlider(start: TouchEvent): void {
  if ((start.target as Element).matches("input[type=range]")) start.preventDefault();
}

function isUnmeant(second: PointerEvent, first: PointerEvent, farthest: number): boolean {
  const distance = Math.hypot(second.clientX - first.clientX, second.clientY - first.clientY);
  const time = (second.target as Element).closest(".x-second-tap") ? TREMOR : FARTHEST.time;
  return second.timeStamp - first.timeStamp < time && distance < farthest;
}
