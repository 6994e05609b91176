import { withCheck } from "#org/crm/ids";
import { findObject, objectOf } from "#org/crm/objects";
import { addUpOrders } from "#org/crm/order-total";
import { emptyOutdatedPrices } from "#org/crm/outdated-prices";
import type { OwnCode } from "#org/crm/own-code";
import type { Moment } from "#org/crm/times";
import type { Value } from "#org/crm/values";

/** Fields without a value may be missing. */
export interface CrmRecord {
  readonly Id: string;
  readonly [field: string]: Value | undefined;
}

/** All records of the org in memory, whatever a person may see. */
export class Records {
  readonly ownCode: OwnCode[] = [emptyOutdatedPrices, addUpOrders];
  readonly #tables = new Map<string, Table>();

  /** The table of an object, which has to exist. */
  of(object: string): Table {
    const existing = this.#tables.get(object);
    if (existing) return existing;
    if (!findObject(object)) throw new Error(`There is no object ${object}`);
    const table = new Table();
    this.#tables.set(object, table);
    return table;
  }

  clear(): void {
    this.#tables.clear();
  }

  /** A record by its id, which also names its object. */
  find(id: string): CrmRecord | undefined {
    const object = objectOf(id);
    return object && this.of(object.name).get(id);
  }
}

/** The records of one object, in the order in which they were added. */
export class Table {
  readonly #records = new Map<string, CrmRecord>();
  /** The ids by field and value. The index of a field is made when it is first needed. */
  readonly #indexes = new Map<string, Map<Value, Set<string>>>();
  #lastNumber = 0;
  #changes = 0;

  get(id: string): CrmRecord | undefined {
    return this.#records.get(id.length === 15 ? withCheck(id) : id);
  }

  all(): Iterable<CrmRecord> {
    return this.#records.values();
  }

  /** How often a record was added or changed. */
  get changes(): number {
    return this.#changes;
  }

  get size(): number {
    return this.#records.size;
  }

  /** The records whose field holds exactly this value. */
  where(field: string, value: Value): CrmRecord[] {
    if (field === "Id") return [this.#records.get(String(value)) ?? []].flat();
    const ids = this.#indexOf(field).get(value) ?? [];
    return Array.from(ids, (id) => this.#records.get(id)!);
  }

  /** The records that were changed at that time or later. */
  changedSince(time: Moment): CrmRecord[] {
    const changes = [...this.#indexOf("LastModifiedDate")].filter(([changed]) => String(changed ?? "") >= time);
    return changes.flatMap(([, ids]) => Array.from(ids, (id) => this.#records.get(id)!));
  }

  /** Adds a record, or replaces the one with its id. */
  put(record: CrmRecord): void {
    this.#changes++;
    const before = this.#records.get(record.Id);
    this.#records.set(record.Id, record);
    for (const [field, index] of this.#indexes) {
      const [from, to] = [before?.[field] ?? null, record[field] ?? null];
      if (before && from === to) continue;
      if (before) leave(index, from, record.Id);
      enter(index, to, record.Id);
    }
    const number = Number(record.Id.slice(3, 15));
    if (number > this.#lastNumber) this.#lastNumber = number;
  }

  /** The number of the next new record, greater than that of any other. */
  nextNumber(): number {
    return this.#lastNumber + 1;
  }

  #indexOf(field: string): Map<Value, Set<string>> {
    const existing = this.#indexes.get(field);
    if (existing) return existing;
    const index = new Map<Value, Set<string>>();
    for (const record of this.#records.values()) enter(index, record[field] ?? null, record.Id);
    this.#indexes.set(field, index);
    return index;
  }
}

function leave(index: Map<Value, Set<string>>, value: Value, id: string): void {
  const ids = index.get(value);
  ids?.delete(id);
  if (ids?.size === 0) index.delete(value); // times of changes would pile up
}

function enter(index: Map<Value, Set<string>>, value: Value, id: string): void {
  const ids = index.get(value);
  if (ids) ids.add(id);
  else index.set(value, new Set([id]));
}
