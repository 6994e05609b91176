/** What a sync does with a table. */
export type Life =
  /** The server configures it: an initial and a configuration sync replace all its rows, even if the server has none. */
  | "config"
  /** The device's own work, caches and names: an initial sync empties it, every other sync keeps it. */
  | "device"
  /** The device's own as well, but every sync keeps it, also an initial one. */
  | "once"
  /** A CRM object: an initial sync replaces its rows by those that it downloads; later ones change single rows. */
  | "object"
  /** No sync touches it. */
  | "never";

/** `Value` is the type of the values in a row; it exists for the compiler alone. */
export interface Column<Value = unknown> {
  type: "VARCHAR" | "INTEGER" | "DOUBLE";
  /** The database numbers the rows; the column is never written. */
  auto?: true;
  primary?: true;
  unique?: true;
  /** The field's type in the describe of its CRM object. */
  sftype?: string;
  /** The objects that a reference may point to. Names are read from the last one. */
  referenceTo?: readonly string[];
  /** Texts that the application looks for in this column, in its own spelling. */
  words?: readonly string[];
  /** Holds the name of a CRM object, or of a field of the row's object. */
  names?: "object" | "field";
  holds?: Value;
}

export type Columns = Record<string, Column>;

export type RowOf<C extends Columns> = {
  [Name in keyof C]: C[Name] extends Column<infer Value> ? Value : never;
};

export interface Table<C extends Columns = Columns> {
  life: Life;
  /** In the order in which the table is created. */
  columns: C;
  /** Columns that rows are often searched by; each has an index of its own. */
  indexes: readonly string[];
  /** A CRM object, whose columns come from its describe. Only those that the application knows are listed here. */
  isObject: boolean;
}

interface Extras<C extends Columns> {
  indexes?: readonly (keyof C & string)[];
}

export function table<C extends Columns>(life: Life, columns: C, { indexes = [] }: Extras<C> = {}): Table<C> {
  return { life, columns, indexes, isObject: false };
}

export const text: Column<string> = { type: "VARCHAR" };
export const key: Column<string> = { type: "VARCHAR", unique: true };
/** Empty counts as false. */
export const flag: Column<"true" | "false" | ""> = { type: "VARCHAR", words: ["true", "false"] };
export const objectName: Column<string> = { type: "VARCHAR", names: "object" };
/** A field of the object that the row names as its `object_name`. */
export const fieldName: Column<string> = { type: "VARCHAR", names: "field" };
export const integer: Column<number | ""> = { type: "INTEGER" };
export const automatic: Column<number> = { type: "INTEGER", primary: true, auto: true };

/** One of a few texts. */
export function oneOf<Value extends string>(...words: Value[]): Column<Value> {
  return { type: "VARCHAR", words };
}

/** Any text. The application looks for the given ones. */
export function textWith(...words: string[]): Column<string> {
  return { type: "VARCHAR", words };
}

/** A column that is NULL when empty, while others hold the empty text. */
export function nullable<Value>(column: Column<Value>): Column<Value | null> {
  return { ...column };
}
