import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { isSameValue, storedValue } from "../values.ts";

/** A field that its formula merely completes, in one record. */
interface Place {
  key: string;
  record: TransactionRecord;
  field: string;
}

/** The fields of an open page that formulas merely round or complete: what stands there may have been typed. */
export class CompletedFields {
  /** What the formulas have left there when the page was loaded or saved. */
  readonly #left = new Map<string, unknown>();
  /** What a later run has replaced, and what it has put there. */
  readonly #replaced = new Map<string, { before: unknown; found: unknown }>();

  constructor(private readonly names: readonly string[]) {}

  /** Whether somebody has typed something since the formulas left the field. */
  isTypedSince(record: TransactionRecord, field: string): boolean {
    const key = keyFor(record, field);
    return this.#left.has(key) && !isSameValue(this.#left.get(key), storedValue(record[field]));
  }

  typedIn(header: TransactionRecord): string[] {
    const places = this.#placesIn(header).filter(({ record, field }) => this.isTypedSince(record, field));
    return places.map(({ key }) => key);
  }

  /** After a load or before a save. The save may be refused: what was `typed` before is still unsaved then. */
  noteRun(header: TransactionRecord, typed: string[]): void {
    const places = this.#placesIn(header).filter(({ key }) => !typed.includes(key));
    for (const { key, record, field } of places) this.#left.set(key, storedValue(record[field]));
  }

  /** The records are read anew. */
  forget(): void {
    this.#left.clear();
  }

  /**
   * A price that was mistyped must leave nothing behind once it is right: a formula that runs again after a change begins with
   * what stood in its field before. Answers whether that has changed anything.
   */
  putBack(header: TransactionRecord): boolean {
    let hasChanged = false;
    for (const { key, record, field } of this.#placesIn(header)) {
      const replaced = this.#replaced.get(key);
      this.#replaced.delete(key);
      if (!replaced || !isSameValue(replaced.found, storedValue(record[field]))) continue;
      record[field] = replaced.before;
      hasChanged = true;
    }
    return hasChanged;
  }

  /** Remembers what the formulas replace while they run after a change. */
  watch<Found>(header: TransactionRecord, run: () => Found): Found {
    const places = this.#placesIn(header).map((place) => ({ ...place, before: place.record[place.field] }));
    const found = run();
    for (const { key, record, field, before } of places) {
      const now = storedValue(record[field]);
      if (!isSameValue(storedValue(before), now)) this.#replaced.set(key, { before, found: now });
    }
    return found;
  }

  #placesIn(header: TransactionRecord): Place[] {
    return [...recordsIn(header).values()].flatMap((record) =>
      this.names.map((field) => ({ key: keyFor(record, field), record, field })),
    );
  }
}

function keyFor(record: TransactionRecord, field: string): string {
  return `${keyOf(record)}.${field}`;
}

/** The header and its lines, also new ones that don't have an id yet. */
export function recordsIn(header: TransactionRecord): Map<unknown, TransactionRecord> {
  const lines = Object.values(header.details ?? {}).flatMap((section) => section.lines);
  return new Map([header, ...lines].map((record) => [keyOf(record), record]));
}

export function keyOf({ Id, sourceRecordId }: TransactionRecord): unknown {
  return currentIdOf(Id) || sourceRecordId;
}
