import { KLOR } from "#lib/utils";

const CONTROLS = "a[href], button, input, textarea, [role][tabindex='0']";

interface KeyboardView {
  element: HTMLElement;
  /** The control that gets the focus first. It may appear only once the view has its data. */
  __keyboardBeginning: HTMLElement | undefined;
  /** Says which screen is open. */
  __titleElement: HTMLElement | undefined;
  /** True while the view is being built: other controls may still appear before its first one. */
  isApplicationBlocked(): boolean;
}

/**
 * Remembers which control of a view has the keyboard focus, and restores the focus when the view comes back. In a new view, the
 * focus goes to the control that the view names, or else to its first one. On tablets and phones it goes to the title, so that
 * screen readers say what has opened, and never to a text, which would bring up a keyboard that covers half the view.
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
    if (control !== this.view.__titleElement) this.#last = { control, name: nameOf(control) };
  }

  /**
   * Puts the focus into the view, unless the technician is busy elsewhere, as in a dialog, or has only just started the
   * application.
   */
  take(): void {
    this.#watch?.disconnect();
    const { element, __titleElement: title } = this.view;
    const isAtWork = navigator.userActivation.hasBeenActive;
    const isFree = isNowhere() || document.activeElement === title;
    if (!isAtWork || this.view.isApplicationBlocked() || !element.checkVisibility() || !isFree) return;
    const controls = [...element.querySelectorAll<HTMLElement>(CONTROLS)];
    const first = controls.find((control) => control.matches("input[autofocus]"));
    const isLaptop = KLOR.getClient().isLaptop();
    if (!isLaptop && title) title.tabIndex = -1;
    const beginnings = isLaptop ? [this.view.__keyboardBeginning, first, ...controls] : [title];
    for (const control of [this.#last?.control, ...this.#findAgain(controls), ...beginnings]) {
      if (!isLaptop && control?.matches(":read-write")) continue;
      control?.focus({ preventScroll: true }); // the technician may have scrolled on before a sync redrew the control
      if (!control || document.activeElement !== control) continue;
      if (control === title && this.#last) break; // the last control may be drawn again in a moment
      if (control === first) (first as HTMLInputElement).select(); // typing then replaces its text, as after the tab key
      return;
    }
    this.#watch = new MutationObserver(() => this.take());
    this.#watch.observe(element, { childList: true, subtree: true });
  }

  /**
   * Finds the last control again by its name, since rows and appointments may have been redrawn. Several controls may have that
   * name, and some of them may be hidden.
   */
  #findAgain(controls: HTMLElement[]): HTMLElement[] {
    const { control: last, name } = this.#last ?? {};
    return last?.isConnected || !name ? [] : controls.filter((control) => nameOf(control) === name);
  }
}

/** Only the first line, since the rest of a record may have changed. */
function nameOf(control: HTMLElement): string {
  return control.textContent.trim().split("\n")[0]!;
}

/** Whether the control with the focus has been removed, or can't be used. */
function isNowhere(): boolean {
  const { activeElement } = document;
  return (
    activeElement === document.body || !activeElement?.checkVisibility() || activeElement.closest("[inert]") !== null
  );
}
