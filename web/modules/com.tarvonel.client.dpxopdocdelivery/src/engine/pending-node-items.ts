import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The items that are still being fetched for a document, such as its images. An item that two places wait for counts twice. */
export class PendingNodeProcessCollection extends BaseObject {
  readonly #waiting = new Map<string, number>();

  addItem(key: string, _value?: unknown): void {
    this.#waiting.set(key, (this.#waiting.get(key) ?? 0) + 1);
  }

  removeItem(key: string): void {
    const others = (this.#waiting.get(key) ?? 0) - 1;
    if (others > 0) this.#waiting.set(key, others);
    else this.#waiting.delete(key);
  }

  isPending(): boolean {
    return this.#waiting.size > 0;
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine").Class(
  "PendingNodeProcessCollection",
  PendingNodeProcessCollection,
);
