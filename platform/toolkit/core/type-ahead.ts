/** Letters with less time between them, in milliseconds, belong to one word. */
const PAUSE = 800;

/**
 * Finds a choice by its first letters while somebody types them. Pressing one letter repeatedly leads from choice to choice.
 */
export class TypeAhead {
  #typed = "";
  #last = 0;

  /**
   * Returns the position of the next match in `choices` after `current`. A blank counts as a letter only if a choice has one at
   * that place; otherwise it may press something, as usual.
   */
  find({ key, timeStamp }: KeyboardEvent, choices: string[], current: number): number | undefined {
    const begun = timeStamp - this.#last < PAUSE ? this.#typed : "";
    const typed = begun + key.toLowerCase();
    const isRepeated = [...typed].every((letter) => letter === typed[0]);
    const wanted = isRepeated ? typed[0]! : typed;
    const first = isRepeated ? current + 1 : current;
    const positions = choices.map((_, index) => (index + Math.max(first, 0)) % choices.length);
    const found = positions.find((position) => choices[position]!.toLowerCase().startsWith(wanted));
    if (key === " " && (!begun || found === undefined)) return undefined;
    this.#typed = typed;
    this.#last = timeStamp;
    return found;
  }
}

/**
 * Moves the focus to a search field when somebody types elsewhere in `place`; the typing then replaces the last term. Scanners
 * type wherever the focus is, and their Enter key would otherwise choose from the results for the previous code.
 */
export function searchByTyping(place: HTMLElement, search: HTMLInputElement, signal: AbortSignal): void {
  const lead = (event: KeyboardEvent) => {
    const isElsewhere = !(event.target as Element).matches("input, textarea") && !event.defaultPrevented;
    if (!isElsewhere || !isWriting(event) || event.key === " ") return;
    search.focus();
    search.select();
  };
  // if a key opens a dialog, its "keydown" is still outside of the dialog, and only its "keypress" inside
  for (const type of ["keydown", "keypress"] as const) place.addEventListener(type, lead, { signal });
}

/** Whether a key types a character. */
export function isWriting({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && !ctrlKey && !metaKey && !altKey;
}
