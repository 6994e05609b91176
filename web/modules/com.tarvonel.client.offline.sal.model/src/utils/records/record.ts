import { Deferred, type Outcome, withFallback } from "#lib/utils";
import {
  FieldSet as BaseFieldSet,
  DataRecord,
  type Field,
  type LoadReferencesOptions,
  type WrappedValue,
} from "#modules/com.tarvonel.client.data/src/impl";
import { type RecordData, storedPart } from "../data/writing/column-values.ts";
import type { StoredRow } from "../data/writing/compare-rows.ts";
import { type DeleteRequest, deleteRecord } from "../data/writing/delete-record.ts";
import { generateId } from "../data/writing/local-ids.ts";
import { type WriteRequest, writeRecord } from "../data/writing/write-record.ts";
import { getTableForId } from "../meta-data/object-maps.ts";
import { execQuery, logger } from "../query.ts";
import { selectFrom } from "../statements.ts";
import { FieldSet } from "./field-set.ts";
import { rememberRow } from "./row-as-read.ts";

/** A row of a local table with the fields of its object; on its package it is called "Record". */
export class OfflineRecord extends DataRecord {
  #loading?: Outcome<void>;

  /**
   * A record that the database holds. A save writes only what has changed since. `values` replaces the row's values, if
   * the record shows them differently.
   */
  static ofRow(row: StoredRow, tableName: string, values: Record<string, unknown> = row): OfflineRecord {
    const record = new OfflineRecord(values, tableName);
    rememberRow(record, { ...row });
    return record;
  }

  /** The record itself, or one with the same values if other code has it as plain data. */
  static of(record: OfflineRecord | RecordData): OfflineRecord {
    if (record instanceof OfflineRecord) return record;
    const { type } = record.attributes as { type?: string };
    return new OfflineRecord(record, type);
  }

  protected override __generateId(tableName: string): string | undefined {
    return generateId(tableName);
  }

  protected override __loadFieldSet(tableName = ""): void {
    FieldSet.getFieldSet(tableName)
      .done((fields) => this._useFieldSet(fields))
      .fail((reason: string) => {
        logger().error(`A record does without fields: ${reason}`);
        this._useFieldSet(noFields(tableName));
      });
  }

  override writeRecord(onSuccess?: WriteRequest["onSuccess"], onError?: WriteRequest["onError"]) {
    return writeRecord({ data: this as RecordData, type: this.getTableName()!, onSuccess, onError });
  }

  override deleteRecord(onSuccess?: DeleteRequest["onSuccess"], onError?: DeleteRequest["onError"]) {
    return deleteRecord({ Id: String(this["Id"]), onSuccess, onError });
  }

  /** Loads the records that this one refers to, and with them the names that its reference fields show. */
  override loadReferences(options: LoadReferencesOptions): Outcome<void> {
    if (this.#loading) return this.#loading.then(() => this.loadReferences(options));
    const fields = options.fields?.flatMap((field) => this.getFieldDef(field) ?? []);
    const wanted = (fields ?? this.getFieldsByType("reference")).filter((field) => this.#lacksReference(field));
    const loaded = new Deferred<void>().done(options.onSuccess);
    if (wanted.length === 0) return loaded.resolve().promise();

    this.#loading = loaded.promise();
    Promise.all(wanted.map((field) => this.#loadReference(field))).then(() => {
      this.#loading = undefined;
      loaded.resolve();
    });
    return loaded.promise();
  }

  /** Takes wrapped references apart: the id becomes the value, and the name becomes the shown text. */
  unwrapReferences(): void {
    for (const field of this.getFieldsByType("reference")) {
      const { fieldvalue } = (this[field.name] ?? {}) as Partial<WrappedValue>;
      if (!fieldvalue) continue;
      this.setValue(field, fieldvalue.key);
      this.__setDisplayValue(field, fieldvalue.value);
    }
    for (const field of this.getFieldsByType("picklist")) this.__setDisplayValue(field, this[field.name]);
  }

  #lacksReference(field: Field): boolean {
    return !this.getDisplayValue(field) && Boolean(this.#referenceIn(field));
  }

  #referenceIn({ name }: Field): string {
    return String(storedPart(this[name]) ?? "");
  }

  /** If a record isn't on the device, the field stays without a name. */
  async #loadReference(field: Field): Promise<void> {
    const id = this.#referenceIn(field);
    const table = getTableForId(id);
    if (!table) return;
    const [row] = await withFallback(execQuery<StoredRow>({ query: selectFrom(table, { Id: id }) }), () => []);
    if (!row) return;
    const record = OfflineRecord.ofRow(row, table);
    await new Promise<void>((resolve) => record.onReady(() => resolve()));
    this.__setDisplayValue(field, record.getNameValue());
    this.__setReferenceRecord(field, record);
  }
}

/** An empty set, which isn't registered for other records of the table. */
function noFields(tableName: string): BaseFieldSet {
  const fields = new BaseFieldSet([], tableName);
  delete BaseFieldSet.fieldSets[tableName];
  return fields;
}
