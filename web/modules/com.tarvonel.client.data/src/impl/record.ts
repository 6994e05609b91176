import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { unwrap, wrap } from "#lib/utils/wrapped-value";
import type { Field } from "./field.ts";
import type { FieldSet } from "./field-set.ts";

/** A row of a table. */
export type Row = Record<string, unknown>;

export type ChangeListener = (field: Field, value: unknown) => void;

export interface ListenerReference {
  listener: ChangeListener;
  field?: Field;
  number: number;
}

interface Details {
  [name: string]: { lines: (DataRecord | Row)[] };
}

export interface LoadReferencesOptions {
  onSuccess: () => void;
  /** All reference fields, if none are named. */
  fields?: (Field | string)[];
}

/** Listeners under this name are told of every change, whatever the field. */
const WHOLE_RECORD = "RECORD";
const WRAPPED_TYPES = ["date", "datetime", "boolean", "picklist"];

/**
 * A record in memory, called "Record" in its package. Its values are members of the object, by field name. Its fields may still
 * be loading: use them in `onReady`.
 */
export class DataRecord extends BaseObject {
  [field: string]: unknown;

  declare attributes: { type?: string; [attribute: string]: unknown };
  declare details?: Details;

  // private, since every other member counts as a field; some are created only when needed, since there are hundreds of records
  #fields?: FieldSet;
  #references?: Record<string, DataRecord>;
  readonly #displayValues: Record<string, unknown> = {};
  #isSavedToServer = false;
  #listeners?: Map<string, ListenerReference[]>;
  #listenerCount = 0;
  #waiting: (() => void)[] = [];
  #jobName?: string;

  constructor(data: DataRecord | Row = {}, tableName?: string) {
    super();
    const source = data instanceof DataRecord ? data.__ownValues() : data;
    Object.assign(this, source);
    const table = tableName ?? (data as Partial<DataRecord>).attributes?.type;
    this.attributes = { ...(source["attributes"] as object | undefined), type: table };
    this.__loadFieldSet(table);
  }

  /** Supplied by the data layer: finds the fields and then calls `_useFieldSet`. */
  protected __loadFieldSet(_tableName?: string): void {}

  /** Called when the fields are known. From then on they can be used. */
  protected _useFieldSet(fields: FieldSet): void {
    this.#fields = fields;
    for (const { name } of fields.getFieldsByType("picklist")) this.#displayValues[name] = this[name];
    for (const callback of this.#waiting.splice(0)) callback();
  }

  onReady(callback: (record: this) => void): void {
    if (this.#fields) callback(this);
    else this.#waiting.push(() => callback(this));
  }

  /** Supplied by the data layer. */
  protected __generateId(_tableName: string): string | undefined {
    return undefined;
  }

  setIsSavedToServer(value: unknown): void {
    this.#isSavedToServer = Boolean(value);
  }

  getIsSavedToServer(): boolean {
    return this.#isSavedToServer;
  }

  /** Calls back after changes of the field, or of any field if none is named. Returns the handle for `removeListener`. */
  addListener(
    field: Field | string | null | undefined,
    listener: ChangeListener,
    context?: unknown,
  ): ListenerReference {
    const known = field ? this.getFieldDef(field) : undefined;
    const bound = context ? listener.bind(context) : listener;
    const reference = { listener: bound, field: known, number: this.#listenerCount++ };
    const key = known?.name ?? WHOLE_RECORD;
    this.#listeners ??= new Map();
    this.#listeners.set(key, [...(this.#listeners.get(key) ?? []), reference]);
    return reference;
  }

  removeListener({ field, number }: ListenerReference): void {
    const key = field?.name ?? WHOLE_RECORD;
    const listeners = this.#listeners?.get(key);
    if (listeners)
      this.#listeners!.set(
        key,
        listeners.filter((each) => each.number !== number),
      );
  }

  getFieldsByType(type: string): readonly Field[] {
    return this.#fields?.getFieldsByType(type) ?? [];
  }

  /** Returns null for a field that the user may not see. */
  getFieldType(field: Field | string): string | null {
    return this.getFieldDef(field)?.type ?? null;
  }

  getFieldDef(field: Field | string): Field | undefined {
    return this.#fields?.getField(field);
  }

  getConfiguredField(name: string): Field | undefined {
    return this.#fields?.getConfiguredField(name);
  }

  getValue(field: Field | string): unknown {
    return this[this.__field(field).name];
  }

  setValue(field: Field | string, value: unknown): void {
    const { name, type } = this.__field(field);
    if (this[name] === value) return;
    this[name] = value;
    if (type === "reference") this.#displayValues[name] = undefined; // whose name it was
    if (type === "picklist") this.#displayValues[name] = value;
    this.__notify(this.__field(field), value);
  }

  /** The field's value as people read it: the name of a referenced record, or the translated text of a choice. */
  getDisplayValue(field: Field | string): unknown {
    const { name, type } = this.__field(field);
    return type === "reference" || type === "picklist" ? this.#displayValues[name] : this[name];
  }

  protected __setDisplayValue(field: Field | string, value: unknown): void {
    const { name, type } = this.__field(field);
    if (type === "reference" || type === "picklist") this.#displayValues[name] = value;
  }

  getNameValue(): unknown {
    const field = this.#fields?.getNameField();
    return field && this[field.name];
  }

  protected __setReferenceRecord(field: Field | string, record: DataRecord): void {
    this.#references ??= {};
    this.#references[this.__field(field).name] = record;
  }

  getReferenceRecord(field: Field | string): DataRecord | undefined {
    return this.#references?.[this.__field(field).name];
  }

  /** The record as plain data, with only the fields that the table has. */
  toJSON(): Row {
    const plain: Row = {};
    this.forEachField(({ name }) => {
      plain[name] = this[name];
    });
    plain["attributes"] = this.attributes;
    if (this.details) plain["details"] = plainDetails(this.details);
    for (const name of ["__new", "sourceRecordId"]) if (name in this) plain[name] = this[name];
    return plain;
  }

  /** The values of all fields as people read them. */
  getRawValues(): Row {
    const values: Row = {};
    this.forEachField(({ name }) => {
      values[name] = unwrap(this[name]);
    });
    return values;
  }

  /** Wraps the values that transaction pages expect to be wrapped. */
  messupData(): void {
    this.forEachField(({ name, type }) => {
      const value = this[name];
      if (!value || typeof value === "object" || !WRAPPED_TYPES.includes(type ?? "")) return;
      this[name] = wrap(name, type === "boolean" ? String(value).toLowerCase() : value);
    });
  }

  override toString(): string {
    return super.toString(`${this.getTableName()}:${this["Id"]}`);
  }

  forEachField(callback: (field: Field) => void): void {
    this.#fields?.forEach(callback);
  }

  getTableName(): string | undefined {
    return this.attributes.type;
  }

  /** Supplied by the data layer, as are the two below. */
  writeRecord(_success?: () => void, _error?: (reason: unknown) => void): void {}

  deleteRecord(_success?: () => void, _error?: (reason: unknown) => void): void {}

  loadReferences(_options: LoadReferencesOptions): void {}

  private __field(field: Field | string): Field {
    const found = this.getFieldDef(field);
    if (!found) throw new Error(`${this.getTableName()} has no field ${field}`);
    return found;
  }

  private __ownValues(): Row {
    const values: Row = { attributes: this.attributes };
    this.forEachField(({ name }) => {
      if (name in this) values[name] = this[name];
    });
    return values;
  }

  /** Tells each listener only once after several changes, when the code that made them has finished. */
  private __notify(field: Field, value: unknown): void {
    this.#jobName ??= `${this.getTableName()}-record${KLOR.generateGUID()}`; // new records share an empty id
    for (const key of [field.name, WHOLE_RECORD]) {
      KLOR.timer.job(`${this.#jobName}.${key}`, 1, () => {
        for (const { listener } of this.#listeners?.get(key) ?? []) listener(field, value);
      });
    }
  }
}

function plainDetails(details: Details): Row {
  return Object.fromEntries(
    Object.entries(details).map(([name, detail]) => [
      name,
      { ...detail, lines: detail.lines.map((line) => (line instanceof DataRecord ? line.toJSON() : line)) },
    ]),
  );
}

KLOR.Package("com.tarvonel.client.data.impl").Class("Record", DataRecord);
