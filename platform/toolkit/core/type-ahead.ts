/** Letters with less time between them, in milliseconds, belong to one word. */
const PAUSE = 800;

/** Finds a choice by its first letters while somebody types them. One letter again and again leads from choice to choice. */
export class TypeAhead {
  #typed = "";
  #last = 0;

  /** Answers the position in `choices`, looking on from `current`. A blank counts where a choice has one there; else it presses. */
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
 * Has what is typed anywhere else in `place` written into its search, in place of the last term: a scanner types wherever the
 * keyboard is, and its Enter key would choose from what the code before has found.
 */
export function searchByTyping(place: HTMLElement, search: HTMLInputElement, signal: AbortSignal): void {
  const lead = (event: KeyboardEvent) => {
    const isElsewhere = !(event.target as Element).matches("input, textarea") && !event.defaultPrevented;
    if (!isElsewhere || !isWriting(event) || event.key === " ") return;
    search.focus();
    search.select();
  };
  // a key that opens a dialog goes down outside of it
  for (const type of ["keydown", "keypress"] as const) place.addEventListener(type, lead, { signal });
}

/** Whether a key writes something. */
export function isWriting({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && !ctrlKey && !metaKey && !altKey;
}
