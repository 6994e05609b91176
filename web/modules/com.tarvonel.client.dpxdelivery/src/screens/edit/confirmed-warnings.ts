/** Who warns: the fields of a page, its formulas, or its rules. */
export type Source = "fields" | "formulas" | "rules";

/**
 * Warnings that the technician has confirmed. A save meets the sources one after the other, and each new list drops the ticks
 * of the one before; what has been confirmed once must not be asked again, also by the saves that follow on the same page.
 */
export class ConfirmedWarnings {
  readonly #bySource = new Map<Source, string[]>();

  /** Whose warnings are listed now. */
  #listed?: Source;

  /** Takes the ticks of the list over before another one replaces it. */
  keep(ticked: string[]): void {
    if (this.#listed) this.#bySource.set(this.#listed, ticked);
  }

  /** The source has reported again: answers which of its warnings stand confirmed. A warning that is gone is forgotten. */
  among(source: Source, reported: string[]): string[] {
    const confirmed = (this.#bySource.get(source) ?? []).filter((message) => reported.includes(message));
    this.#bySource.set(source, confirmed);
    return confirmed;
  }

  list(source: Source): void {
    this.#listed = source;
  }

  /** The list goes with its page, which may come back without it. */
  leave(ticked: string[]): void {
    this.keep(ticked);
    this.#listed = undefined;
  }
}
