import { Refusal } from "#org/refusal";
import type { Entry } from "#org/service/envelope";

/** How many characters of an id identify the record's object. */
const OBJECT = 3;

/** Groups the refused records of an upload by reason. Records of different objects are never in the same list. */
export class Outcome {
  readonly #refused = new Map<string, Map<string, string[]>>();

  /** Makes a change to a record, and notes the reason if the org refuses it. */
  attempt(id: string, change: () => void): void {
    try {
      change();
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      this.refuse("ERROR", error.message, id);
    }
  }

  refuse(kind: "ERROR" | "CONFLICT", reason: string, id: string): void {
    const reasons = this.#refused.get(kind) ?? new Map<string, string[]>();
    const own = id.slice(0, OBJECT) + reason;
    this.#refused.set(kind, reasons.set(own, [...(reasons.get(own) ?? []), id]));
  }

  /** Empty if nothing was refused. */
  entries(): Entry[] {
    return Array.from(this.#refused, ([key, reasons]) => ({
      key,
      valueMap: Array.from(reasons, ([own, values]) => ({ key: own.slice(OBJECT), values })),
    }));
  }
}
