import { swallowClick } from "./gestures.ts";

/** Of the second tap from the first, in milliseconds and pixels. */
const FARTHEST = { time: 300, distance: 40 };

/**
 * Who taps twice out of habit means what was there first. When that tap has opened a dialog or closed one, the second does
 * nothing to what now lies under the finger.
 */
export function missDoubleTaps(signal: AbortSignal): void {
  let last: { touch: PointerEvent; layer: Element | null } | undefined;
  const onTouch = (touch: PointerEvent) => {
    if (!touch.isTrusted) return; // scripts have no habits
    const layer = (touch.target as Element).closest(".x-floating");
    const isMissed = last && last.layer !== layer && isSecond(touch, last.touch);
    last = { touch, layer };
    if (!isMissed) return;
    touch.stopImmediatePropagation();
    swallowClick();
  };
  window.addEventListener("pointerdown", onTouch, { signal, capture: true });
}

function isSecond(touch: PointerEvent, first: PointerEvent): boolean {
  const distance = Math.hypot(touch.clientX - first.clientX, touch.clientY - first.clientY);
  return touch.timeStamp - first.timeStamp < FARTHEST.time && distance < FARTHEST.distance;
}
