import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";

/** Records of several objects, without duplicates. */
export class RecordSet {
  readonly #byObject = new Map<string, Map<string, CrmRecord>>();

  constructor(records: Iterable<CrmRecord> = []) {
    this.add(records);
  }

  add(records: Iterable<CrmRecord>): this {
    for (const record of records) {
      const { name } = objectOf(record.Id)!;
      const known = this.#byObject.get(name) ?? new Map<string, CrmRecord>();
      this.#byObject.set(name, known.set(record.Id, record));
    }
    return this;
  }

  /** Lists the object even if the set has no record of it. */
  naming(object: string): this {
    if (!this.#byObject.has(object)) this.#byObject.set(object, new Map());
    return this;
  }

  has({ Id }: Pick<CrmRecord, "Id">): boolean {
    return this.of(objectOf(Id)?.name ?? "").has(Id);
  }

  of(object: string): ReadonlyMap<string, CrmRecord> {
    return this.#byObject.get(object) ?? new Map();
  }

  /** The objects with the ids of their records. */
  *ids(): Iterable<[object: string, ids: string[]]> {
    for (const [object, records] of this.#byObject) yield [object, [...records.keys()]];
  }

  *[Symbol.iterator](): Iterator<CrmRecord> {
    for (const records of this.#byObject.values()) yield* records.values();
  }
}
