import { swallowClick } from "./gestures.ts";

/** Of the second tap from the first, in milliseconds and pixels. */
const FARTHEST = { time: 300, distance: 40 };
/** Nobody taps twice on purpose in less: a finger has trembled. */
const TREMOR = 120;
/** What comes and goes under a finger: dialogs, menus and screens. */
const LAYERS = ".x-floating, [data-layout='card'] > .x-component";

/**
 * Who taps twice out of habit means what was there first. When that tap has opened or closed a dialog or a screen, the second does
 * nothing to what now lies under the finger, unless that is marked as "x-second-tap": it lies there for whoever taps twice.
 */
export function missDoubleTaps(signal: AbortSignal): void {
  let last: { touch: PointerEvent; layer: Element | null } | undefined;
  const onTouch = (touch: PointerEvent) => {
    if (!touch.isTrusted) return; // scripts have no habits
    const layer = (touch.target as Element).closest(LAYERS);
    const isMissed = last !== undefined && last.layer !== layer && isUnmeant(touch, last.touch);
    last = { touch, layer: isMissed ? last!.layer : layer }; // a third one is no better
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

/** A slider goes to where it is touched, before there is a click. */
function holdSlider(start: TouchEvent): void {
  if ((start.target as Element).matches("input[type=range]")) start.preventDefault();
}

function isUnmeant(second: PointerEvent, first: PointerEvent): boolean {
  const distance = Math.hypot(second.clientX - first.clientX, second.clientY - first.clientY);
  const time = (second.target as Element).closest(".x-second-tap") ? TREMOR : FARTHEST.time;
  return second.timeStamp - first.timeStamp < time && distance < FARTHEST.distance;
}
