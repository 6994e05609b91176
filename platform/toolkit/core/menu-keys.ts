import { isWriting, TypeAhead } from "./type-ahead.ts";

/** Leads from one button of a menu to the next, and round at its ends. First letters lead to where they stand: some menus are long. */
export function moveByKeys(menu: HTMLElement, signal: AbortSignal): void {
  const typeAhead = new TypeAhead();
  const move = (event: KeyboardEvent) => {
    const buttons = [...menu.querySelectorAll("button")].filter(
      (button) => !button.disabled && button.checkVisibility(),
    );
    const place = buttons.indexOf(document.activeElement as HTMLButtonElement);
    if (place < 0) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const texts = () => buttons.map(({ textContent }) => textContent.trim());
    const next = isWriting(event) ? typeAhead.find(event, texts(), place) : step && (place + step) % buttons.length;
    if (next === undefined) return;
    event.preventDefault();
    buttons.at(next)!.focus();
  };
  menu.addEventListener("keydown", move, { signal });
}
