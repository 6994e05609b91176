/** Where a warning comes from: the fields of a page, its formulas, or its rules. */
export type Source = "fields" | "formulas" | "rules";

/**
 * Remembers which warnings the technician has confirmed. Fields, formulas and rules check a save one after another, and each
 * new list of warnings replaces the previous one and its ticks. With this, nobody has to confirm the same warning twice, even
 * in later saves of the page.
 */
export class ConfirmedWarnings {
  readonly #bySource = new Map<Source, string[]>();

  /** The source of the warnings in the current list. */
  #listed?: Source;

  /** Remembers the ticks of the list before another list replaces it. */
  keep(ticked: string[]): void {
    if (this.#listed) this.#bySource.set(this.#listed, ticked);
  }

  /** Returns which of these warnings are already confirmed, and forgets those that the source no longer reports. */
  among(source: Source, reported: string[]): string[] {
    const confirmed = (this.#bySource.get(source) ?? []).filter((message) => reported.includes(message));
    this.#bySource.set(source, confirmed);
    return confirmed;
  }

  list(source: Source): void {
    this.#listed = source;
  }

  /** For a page that is being left. When the technician returns to it, it has no list. */
  leave(ticked: string[]): void {
    this.keep(ticked);
    this.#listed = undefined;
  }
}
