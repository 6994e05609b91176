import { swallowClick } from "./gestures.ts";

/** Of the second tap from the first, in milliseconds and pixels. */
const FARTHEST = { time: 300, distance: 40 };
/** Whoever aims at what has newly appeared in a title bar hits another spot than before, if only by these pixels. */
const SAME_SPOT = 8;
/** Nobody taps twice on purpose in less: a finger has trembled. */
const TREMOR = 120;
/** What comes and goes under a finger: dialogs, menus and screens. */
const LAYERS = ".x-floating, [data-layout='card'] > .x-component";
/** One tap opens what a row stands for, or ticks it. Controls hear each tap, also those within a row, and those that roll under it. */
const ROW = ".x-row";
const CONTROLS = "button, input, textarea, select, a, .x-expander:not([data-state='leaf']), .x-picker-values";

/**
 * Who taps twice out of habit means what was there first, and means it once. When that tap has opened or closed a dialog or a
 * screen, or has moved what was tapped, the second does nothing to what now lies under the finger, unless that is marked as
 * "x-second-tap": it lies there for whoever taps twice.
 */
export function missDoubleTaps(signal: AbortSignal): void {
  let last: ({ touch: PointerEvent } & Place) | undefined;
  const onTouch = (touch: PointerEvent) => {
    if (!touch.isTrusted) return; // scripts have no habits
    const here = placeOf(touch.target as Element);
    const isMissed = last !== undefined && isUnmeant(touch, last.touch, spread(last, here));
    last = { ...(isMissed ? last! : here), touch }; // a third one is no better
    if (!isMissed) return;
    touch.stopImmediatePropagation();
    touch.preventDefault();
    window.addEventListener("touchstart", holdSlider, { signal: swallowClick(), capture: true, passive: false });
  };
  window.addEventListener("pointerdown", onTouch, { signal, capture: true });
  const onKey = () => {
    last = undefined; // who has typed in between means each tap
  };
  window.addEventListener("keydown", onKey, { signal, capture: true });
}

interface Place {
  layer: Element | null;
  /** The control or row that was tapped, else what lies there. */
  thing: Element;
  /** Where it lay then. */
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
 * How far apart two taps may lie of which the second isn't meant. A title bar stays where it is, but its buttons change with the
 * screen: "Save" gives way to "New". One that is only drawn anew is still the same for people: who goes back two screens taps twice.
 */
function spread(before: Place, now: Place): number {
  if (before.layer !== now.layer) return FARTHEST.distance;
  if (before.thing === now.thing) return now.thing.matches(ROW) ? FARTHEST.distance : 0;
  if (before.thing.checkVisibility()) return before.top === topOf(before.thing) ? 0 : FARTHEST.distance;
  return before.thing.matches("button") && signOf(before) !== signOf(now) ? SAME_SPOT : 0;
}

/** What people know a button by. The way back names another screen each time, and keeps its icon. */
function signOf({ thing }: Place): string | undefined {
  return thing.querySelector("[class*='icon-']")?.className || thing.ariaLabel || thing.textContent.trim();
}

/** A slider goes to where it is touched, before there is a click. */
function holdSlider(start: TouchEvent): void {
  if ((start.target as Element).matches("input[type=range]")) start.preventDefault();
}

function isUnmeant(second: PointerEvent, first: PointerEvent, farthest: number): boolean {
  const distance = Math.hypot(second.clientX - first.clientX, second.clientY - first.clientY);
  const time = (second.target as Element).closest(".x-second-tap") ? TREMOR : FARTHEST.time;
  return second.timeStamp - first.timeStamp < time && distance < farthest;
}
