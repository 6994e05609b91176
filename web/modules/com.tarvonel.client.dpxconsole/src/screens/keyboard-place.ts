import { KLOR } from "#lib/utils";

const CONTROLS = "a[href], button, input, textarea, [role][tabindex='0']";

interface KeyboardView {
  element: HTMLElement;
  /** May be there only with what the view shows. */
  keyboardBeginning: HTMLElement | undefined;
  /** While it is being built, another control may stand first than in the end. */
  isApplicationBlocked(): boolean;
}

/**
 * Where the keyboard is in a view. It comes back there with the view, and begins where the view says, or else with its first
 * control. Only on laptops: on a tablet, a field would bring up a keyboard that covers half of the view.
 */
export class KeyboardPlace {
  #last?: { control: HTMLElement; name: string };
  /** Sees what comes into a view where there was no place for the keyboard yet, such as the rows of a list. */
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

  /** Rows and appointments may have been drawn anew meanwhile. Others of the same name may be out of sight. */
  #findAgain(controls: HTMLElement[]): HTMLElement[] {
    const { control: last, name } = this.#last ?? {};
    return last?.isConnected || !name ? [] : controls.filter((control) => nameOf(control) === name);
  }
}

/** The first line: the rest of a record may have changed. */
function nameOf(control: HTMLElement): string {
  return control.textContent.trim().split("\n")[0]!;
}

/** What had the keyboard has gone, or can't be used. */
function isNowhere(): boolean {
  const { activeElement } = document;
  return (
    activeElement === document.body || !activeElement?.checkVisibility() || activeElement.closest("[inert]") !== null
  );
}
