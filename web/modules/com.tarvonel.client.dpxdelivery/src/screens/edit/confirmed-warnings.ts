/** Who warns: the fields of a page, its formulas, or its rules. */
export type Source = "fields" | "formulas" | "rules";

/**
 * Remembers which warnings the technician has confirmed. Fields, formulas and rules check a save one after the other, and the
 * list of each takes the place of the one before, with its ticks. Still nobody has to confirm a warning twice, nor again in
 * later saves of the same page.
 */
export class ConfirmedWarnings {
  readonly #bySource = new Map<Source, string[]>();

  /** Whose warnings are listed now. */
  #listed?: Source;

  /** Remembers the ticks of the list before another list replaces it. */
  keep(ticked: string[]): void {
    if (this.#listed) this.#bySource.set(this.#listed, ticked);
  }

  /** Answers which of these warnings are confirmed already, and forgets those that the source no longer reports. */
  among(source: Source, reported: string[]): string[] {
    const confirmed = (this.#bySource.get(source) ?? []).filter((message) => reported.includes(message));
    this.#bySource.set(source, confirmed);
    return confirmed;
  }

  list(source: Source): void {
    this.#listed = source;
  }

  /** The page is left. When it comes back, it has no list. */
  leave(ticked: string[]): void {
    this.keep(ticked);
    this.#listed = undefined;
  }
}
