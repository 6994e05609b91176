import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Field } from "./field.ts";
import { DataRecord, type Row } from "./record.ts";

/** Records of one table, in the order of their rows. */
export class RecordSet<Item extends DataRecord = DataRecord> extends BaseObject {
  /** The data layer sets its own, whose records know their fields. */
  static createRecord = (row: Row, tableName: string): DataRecord => new DataRecord(row, tableName);

  readonly #records: Item[];

  constructor(rows: readonly Row[], tableName: string) {
    super();
    this.#records = rows.map((row) => RecordSet.createRecord(row, tableName) as Item);
  }

  toArray(): Item[] {
    return this.#records;
  }

  getItem(index: number): Item | undefined {
    return this.#records[index];
  }

  getValue(index: number, field: Field | string): unknown {
    return this.getItem(index)?.getValue(field);
  }

  setValue(index: number, field: Field | string, value: unknown): void {
    this.getItem(index)?.setValue(field, value);
  }

  getSize(): number {
    return this.#records.length;
  }

  forEach(callback: (record: Item) => void, context?: unknown): void {
    for (const record of this.#records) callback.call(context, record);
  }

  /** Supplied by the data layer. */
  resolveReferences(_success: () => void): void {}
}

KLOR.Package("com.tarvonel.client.data.impl").Class("RecordSet", RecordSet);
