import { isWriting, TypeAhead } from "./type-ahead.ts";

/** Which arrow leads to the next button, and which to the one before. */
type Steps = Record<string, number>;
const DOWN: Steps = { ArrowDown: 1, ArrowUp: -1 };
export const SIDEWAYS: Steps = { ArrowRight: 1, ArrowLeft: -1 };

/**
 * Lets the arrow keys move through the buttons of a menu, and from its end to its beginning. Typing the first letters of a
 * button leads to it, since some menus are long.
 */
export function moveByKeys(menu: HTMLElement, signal: AbortSignal, steps = DOWN): void {
  const typeAhead = new TypeAhead();
  const move = (event: KeyboardEvent) => {
    const buttons = [...menu.querySelectorAll("button")].filter(
      (button) => !button.disabled && button.checkVisibility(),
    );
    const place = buttons.indexOf(document.activeElement as HTMLButtonElement);
    if (place < 0) return;
    const step = steps[event.key];
    const texts = () => buttons.map(({ textContent }) => textContent.trim());
    const next = isWriting(event) ? typeAhead.find(event, texts(), place) : step && (place + step) % buttons.length;
    if (next === undefined) return;
    event.preventDefault();
    buttons.at(next)!.focus();
  };
  menu.addEventListener("keydown", move, { signal });
}

/**
 * Makes a group of buttons a single stop of the tab key, which leads to the button that was used last. The arrow keys lead to
 * the others.
 */
export function joinTabStops(group: HTMLElement, signal: AbortSignal, steps = DOWN): void {
  moveByKeys(group, signal, steps);
  const follow = ({ target }: FocusEvent) => target instanceof HTMLButtonElement && stopTabAt(group, target);
  group.addEventListener("focusin", follow, { signal });
  stopTabAt(group, group.querySelector("button"));
}

export function stopTabAt(group: HTMLElement, stop: HTMLElement | null): void {
  for (const button of group.querySelectorAll("button")) button.tabIndex = button === stop ? 0 : -1;
}
