/** Leads from one button of a menu to the next, and round at its ends. */
export function moveByArrows(menu: HTMLElement, signal: AbortSignal): void {
  const move = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const buttons = [...menu.querySelectorAll("button")].filter(
      (button) => !button.disabled && button.checkVisibility(),
    );
    const place = buttons.indexOf(document.activeElement as HTMLButtonElement);
    if (!step || place < 0) return;
    event.preventDefault();
    buttons.at((place + step) % buttons.length)!.focus();
  };
  menu.addEventListener("keydown", move, { signal });
}
