/** Thrown when somebody signs in on a device that a colleague has. */
export class Occupied extends Error {
  constructor(readonly colleague = "A colleague") {
    super("Somebody else works on this device");
  }
}

export interface Colleague {
  /** The name with which they sign in, if it is known. */
  name?: string;
  /** Whether a page of theirs is open. */
  isAtWork: boolean;
}

/**
 * Decides which sign-in counts: the one that somebody has finished last. What matters is when its login page led back here, since
 * the org may take longer to answer an earlier one. But nobody takes the device from a colleague who is at work.
 */
export class Turns {
  #taken = 0;
  #counting = 0;

  /** Gives a sign-in its turn, as soon as it comes back from its login page. */
  take(): number {
    return ++this.#taken;
  }

  /** Whether the sign-in with this turn counts from now on. `colleague` is who has the device, if it is somebody else. */
  counts(turn: number, colleague?: Colleague): boolean {
    const isLate = turn < this.#counting;
    if (colleague && (isLate || colleague.isAtWork)) throw new Occupied(colleague.name);
    if (!isLate) this.#counting = turn;
    return !isLate;
  }
}
