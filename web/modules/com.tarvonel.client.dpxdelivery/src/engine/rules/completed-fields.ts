import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { isSameValue, storedValue } from "../values.ts";

/** One record's field whose formula only completes what was typed. */
interface Place {
  key: string;
  record: TransactionRecord;
  field: string;
}

/** The fields of an open page whose formulas only round or complete them, so that their values may have been typed. */
export class CompletedFields {
  /** The values that nobody has typed since the last save: the stored ones, or what the formulas have made of them. */
  readonly #left = new Map<string, unknown>();
  /** The values that a later run has replaced, and their replacements. */
  readonly #replaced = new Map<string, { before: unknown; found: unknown }>();

  constructor(private readonly names: readonly string[]) {}

  /** Whether something was typed into the field after the formulas ran. */
  isTypedSince(record: TransactionRecord, field: string): boolean {
    const key = keyFor(record, field);
    return this.#left.has(key) && !isSameValue(this.#left.get(key), storedValue(record[field]));
  }

  typedIn(header: TransactionRecord): string[] {
    const places = this.#placesIn(header).filter(({ record, field }) => this.isTypedSince(record, field));
    return places.map(({ key }) => key);
  }

  /** For records that were just loaded. Input from before a power cut differs from the stored values. */
  start(header: TransactionRecord): void {
    this.#left.clear();
    for (const { key, record, field } of this.#placesIn(header)) {
      const stored = knownRow(record as RecordData);
      if (stored) this.#left.set(key, stored[field]);
    }
  }

  /**
   * Notes the values after a run on load or before a save, or with nothing `typed` after a save. Fields in `typed` are left out:
   * the save may be refused, and their input would still be unsaved.
   */
  noteRun(header: TransactionRecord, typed: string[] = []): void {
    const places = this.#placesIn(header).filter(({ key }) => !typed.includes(key));
    for (const { key, record, field } of places) this.#left.set(key, storedValue(record[field]));
  }

  /**
   * Restores what the formulas have replaced, so that they start again from the original values after a change. Otherwise a
   * mistyped price would leave traces after it is corrected. Returns whether anything has changed.
   */
  putBack(header: TransactionRecord): boolean {
    let hasChanged = false;
    for (const record of recordsIn(header).values()) {
      const originals = this.originalsOf(record);
      Object.assign(record, originals);
      if (Object.keys(originals).length > 0) hasChanged = true;
    }
    this.#replaced.clear();
    return hasChanged;
  }

  /** What the formulas have replaced in a record, unless something else was typed there since. */
  originalsOf(record: TransactionRecord): TransactionRecord {
    const originals: TransactionRecord = {};
    for (const field of this.names) {
      const replaced = this.#replaced.get(keyFor(record, field));
      if (replaced && isSameValue(replaced.found, storedValue(record[field]))) originals[field] = replaced.before;
    }
    return originals;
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

/** The header and its lines, including new ones without an id. */
export function recordsIn(header: TransactionRecord): Map<unknown, TransactionRecord> {
  const lines = Object.values(header.details ?? {}).flatMap((section) => section.lines);
  return new Map([header, ...lines].map((record) => [keyOf(record), record]));
}

export function keyOf({ Id, sourceRecordId }: TransactionRecord): unknown {
  return currentIdOf(Id) || sourceRecordId;
}
