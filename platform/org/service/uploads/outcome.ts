import { Refusal } from "#org/refusal";
import type { Entry } from "#org/service/envelope";

/** So many characters of an id name the record's object. */
const OBJECT = 3;

/**
 * What became of uploaded records: each stands in exactly one place, and a refused one below its reason. That is given anew for
 * each object.
 */
export class Outcome {
  readonly #refused = new Map<string, Map<string, string[]>>();

  /** Does something for a record, and notes the reason when the org refuses it. */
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

  /** Nothing where nothing was refused. */
  entries(): Entry[] {
    return Array.from(this.#refused, ([key, reasons]) => ({
      key,
      valueMap: Array.from(reasons, ([own, values]) => ({ key: own.slice(OBJECT), values })),
    }));
  }
}
