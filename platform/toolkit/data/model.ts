import { Configurable } from "../core/configurable.ts";
import type { Store } from "./store.ts";

export type Row = Record<string, unknown>;

/** How a class of records describes one of its fields. */
export interface ModelField {
  name: string;
  type?: "auto" | "string" | "int" | "number" | "boolean" | "date" | (string & {});
  /** Used if the value is missing. */
  defaultValue?: unknown;
  /** Computes the value; it gets the whole row, too. */
  convert?(value: unknown, row: Row): unknown;
  label?: string;
  hidden?: boolean;
  required?: boolean;
  readOnly?: boolean;
}

let lastId = 0;

const CONVERSIONS: Record<string, (value: unknown) => unknown> = {
  string: (value) => String(value ?? ""),
  int: (value) => (value === "" || value === null || value === undefined ? null : Math.trunc(Number(value))),
  number: (value) => (value === "" || value === null || value === undefined ? null : Number(value)),
  boolean: (value) => value === true || value === "true" || value === 1,
  date: (value) => (value === null || value === undefined || value === "" ? null : dateOf(value)),
};

/**
 * Reads a text without a time as a day on the device's clock. A plain `Date` would take it as midnight in UTC, which is still
 * the day before in New York.
 */
function dateOf(value: unknown): Date {
  return new Date((/^\d{4}-\d\d-\d\d$/.test(String(value)) ? `${value}T00:00` : value) as string);
}

/**
 * A record on a screen. Its class lists the fields; other values are kept unchanged. Fires "change" (record, names of the
 * changed fields).
 */
export class Model extends Configurable<Row> {
  static readonly fields: readonly (ModelField | string)[] = [];
  /** Classes that are written without `class` list their fields here. */
  declare readonly fields?: typeof Model.fields;

  /** Returns the current id for an earlier one. Set by applications whose records get new ids. */
  static currentIdOf = (id: string): string => id;

  /** Unique within the page, and not part of the data. */
  readonly internalId = `record-${++lastId}`;
  data: Row = {};
  /** The values as they were given. */
  raw: Row = {};
  /** The values at the last `commit`, of the fields that have changed since. */
  __modified: Row = {};
  /** The store that the record was put into last, even if it has left it. */
  store?: Store;
  #changes?: Set<string>;

  protected override __construct(): void {
    this.raw = { ...this.__settings };
    this.data = { ...this.__settings };
    for (const field of this.getFields()) this.data[field.name] = this.#convert(field, this.raw[field.name]);
    this.initialize();
  }

  getFields(): ModelField[] {
    const fields = this.fields ?? (this.constructor as typeof Model).fields;
    return fields.map((field) => (typeof field === "string" ? { name: field } : field));
  }

  #convert({ type = "auto", defaultValue, convert }: ModelField, value: unknown): unknown {
    const given = value ?? defaultValue;
    if (convert) return convert(given, this.raw);
    return CONVERSIONS[type]?.(given) ?? given;
  }

  get(name: string): unknown {
    return this.data[name];
  }

  /** Equal for two objects that are the same record, read twice. */
  get __identity(): unknown {
    const id = this.get("Id") ?? this.get("id");
    return typeof id === "string" ? Model.currentIdOf(id) : id;
  }

  /** The value by which lists sort the record. */
  sortValueOf(name: string): unknown {
    return this.get(name);
  }

  set(name: string | Row, value?: unknown): void {
    const values = typeof name === "string" ? { [name]: value } : name;
    const isOwnEdit = !this.#changes;
    this.beginEdit();
    for (const [field, given] of Object.entries(values)) {
      const known = this.getFields().find((each) => each.name === field);
      const next = known ? this.#convert(known, given) : given;
      if (this.data[field] === next) continue;
      if (!(field in this.__modified)) this.__modified[field] = this.data[field];
      this.data[field] = next;
      this.#changes?.add(field);
    }
    if (isOwnEdit) this.endEdit();
  }

  /** Reports all changes up to `endEdit` as one. */
  beginEdit(): void {
    this.#changes ??= new Set();
  }

  endEdit(): void {
    const changes = [...(this.#changes ?? [])];
    this.#changes = undefined;
    if (changes.length > 0) this.fire("change", this, changes);
  }

  /** Accepts the current values, so that nothing counts as changed. */
  commit(): void {
    this.__modified = {};
    this.fire("change", this, []);
  }

  getData(): Row {
    return this.data;
  }
}
