/**
 * Somebody who dictates or types fast makes no pause, so typed text is stored after this many milliseconds in any case. Storing
 * it more often would slow down large pages.
 */
const LONGEST = 3000;

/** Waits for a pause in typing before something is done with the text. The end of the page also counts as one. */
export class TypingPause {
  #timer?: ReturnType<typeof setTimeout>;
  #action?: () => void;
  /** When the oldest text was typed that still waits. */
  #since?: number;
  readonly #onPageEnd = () => this.end();

  /** @param length Milliseconds without typing that count as a pause. */
  constructor(private readonly length: number) {}

  /** Call this each time something is typed. Only the last action is run. */
  wait(action: () => void): void {
    clearTimeout(this.#timer);
    this.#action = action;
    this.#since ??= Date.now();
    globalThis.addEventListener?.("pagehide", this.#onPageEnd);
    this.#timer = setTimeout(() => this.end(), Math.min(this.length, this.#since + LONGEST - Date.now()));
  }

  /** Runs the action at once if one is waiting. */
  end(): void {
    const action = this.#action;
    this.cancel();
    action?.();
  }

  cancel(): void {
    clearTimeout(this.#timer);
    globalThis.removeEventListener?.("pagehide", this.#onPageEnd);
    this.#action = undefined;
    this.#since = undefined;
  }
}
