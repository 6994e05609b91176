import { KLOR } from "#lib/utils";

const CONTROLS = "a[href], button, input, textarea, [role][tabindex='0']";

interface KeyboardView {
  element: HTMLElement;
  /** Where the keyboard begins. The control may come only with the data that the view shows. */
  keyboardBeginning: HTMLElement | undefined;
  /** True while the view is being built: its first control may not be the first one in the end. */
  isApplicationBlocked(): boolean;
}

/**
 * Remembers which control of a view has the keyboard focus, and gives it back when the view comes back. A new view begins where it
 * says, or else with its first control. Only on laptops: on a tablet, a field would bring up a keyboard that covers half the view.
 */
export class KeyboardPlace {
  #last?: { control: HTMLElement; name: string };
  /** Waits for the first control of a view that had none yet, such as the first row of a list. */
  #watch?: MutationObserver;

  constructor(
    private readonly view: KeyboardView,
    signal: AbortSignal,
  ) {
    view.element.addEventListener("focusin", ({ target }) => this.#remember(target as HTMLElement), { signal });
    signal.addEventListener("abort", () => this.#watch?.disconnect());
  }

  #remember(control: HTMLElement): void {
    this.#last = { control, name: nameOf(control) };
  }

  /** Does nothing while the technician is somewhere else, as in a dialog, or has only just started the application. */
  take(): void {
    this.#watch?.disconnect();
    const { element } = this.view;
    const isAtWork = KLOR.getClient().isLaptop() && navigator.userActivation.hasBeenActive;
    if (!isAtWork || this.view.isApplicationBlocked() || !element.checkVisibility() || !isNowhere()) return;
    const controls = [...element.querySelectorAll<HTMLElement>(CONTROLS)];
    const first = controls.find((control) => control.matches("input[autofocus]"));
    const beginnings = [this.view.keyboardBeginning, first, ...controls];
    for (const control of [this.#last?.control, ...this.#findAgain(controls), ...beginnings]) {
      control?.focus({ preventScroll: true }); // the technician may have scrolled on before a sync has drawn it anew
      if (!control || document.activeElement !== control) continue;
      if (control === first) (first as HTMLInputElement).select(); // what is typed takes its place, as after the tab key
      return;
    }
    this.#watch = new MutationObserver(() => this.take());
    this.#watch.observe(element, { childList: true, subtree: true });
  }

  /** Rows and appointments may have been drawn anew: finds them by name. Several may have it, of which some are out of sight. */
  #findAgain(controls: HTMLElement[]): HTMLElement[] {
    const { control: last, name } = this.#last ?? {};
    return last?.isConnected || !name ? [] : controls.filter((control) => nameOf(control) === name);
  }
}

/** The first line: the rest of a record may have changed. */
function nameOf(control: HTMLElement): string {
  return control.textContent.trim().split("\n")[0]!;
}

/** Whether the control with the focus has gone, or can't be used. */
function isNowhere(): boolean {
  const { activeElement } = document;
  return (
    activeElement === document.body || !activeElement?.checkVisibility() || activeElement.closest("[inert]") !== null
  );
}
