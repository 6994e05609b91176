/** Letters with less time between them, in milliseconds, belong to one word. */
const PAUSE = 800;

/** Finds a choice by its first letters while somebody types them. One letter again and again leads from choice to choice. */
export class TypeAhead {
  #typed = "";
  #last = 0;

  /** Answers the position in `choices`, looking on from `current`. */
  find({ key, timeStamp }: KeyboardEvent, choices: string[], current: number): number | undefined {
    this.#typed = timeStamp - this.#last < PAUSE ? this.#typed + key.toLowerCase() : key.toLowerCase();
    this.#last = timeStamp;
    const isRepeated = [...this.#typed].every((letter) => letter === this.#typed[0]);
    const wanted = isRepeated ? this.#typed[0]! : this.#typed;
    const first = isRepeated ? current + 1 : current;
    const positions = choices.map((_, index) => (index + Math.max(first, 0)) % choices.length);
    return positions.find((position) => choices[position]!.toLowerCase().startsWith(wanted));
  }
}

export function isLetter({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && key !== " " && !ctrlKey && !metaKey && !altKey;
}
