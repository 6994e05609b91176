/** Functions that describe a CRM object: one for each type of field. */
import type { Column, Columns, Life, Table } from "./table.ts";

/** An empty value is the empty text if a sync has written it, and NULL if the technician has cleared the field. */
type Flag = "true" | "false" | "" | null;
type Quantity = number | "" | null;

export const string = field<string>("string");
export const textarea = field<string>("textarea");
export const picklist = field<string>("picklist");
export const phone = field<string>("phone");
export const email = field<string>("email");
export const boolean = field<Flag>("boolean");
/** "YYYY-MM-DD" */
export const date = field<string | null>("date");
/** "YYYY-MM-DD HH:mm:ss" in GMT. */
export const datetime = field<string | null>("datetime");
/** Stored as text: compare it as a number with `+0`. */
export const int = field<string | null>("int");
export const double = field<Quantity>("double");
export const currency = field<Quantity>("currency");
export const percent = field<Quantity>("percent");

export function reference(...referenceTo: string[]): Column<string> {
  return { ...field<string>("reference"), referenceTo };
}

function field<Value>(sftype: string): Column<Value> {
  return { type: ["double", "currency", "percent"].includes(sftype) ? "DOUBLE" : "VARCHAR", sftype };
}

const identity = {
  Id: { type: "VARCHAR", primary: true, unique: true } as Column<string>,
};

const history = {
  OwnerId: reference("User"),
  IsDeleted: boolean,
  CreatedDate: datetime,
  CreatedById: reference("User"),
  LastModifiedDate: datetime,
  LastModifiedById: reference("User"),
  SystemModstamp: datetime,
};

interface Extras<C extends Columns> {
  /** "config" if the configuration download brings all rows. */
  life?: Life;
  indexes?: readonly (keyof C & string)[];
}

/** An object whose records are named by their field `Name`. */
export function object<C extends Columns>(fields: C, extras?: Extras<C>) {
  return objectWithoutName({ Name: string, ...fields }, extras as Extras<{ Name: Column<string> } & C>);
}

export function objectWithoutName<C extends Columns>(
  fields: C,
  { life = "object", indexes = [] }: Extras<C> = {},
): Table<typeof identity & C & typeof history> {
  return { life, columns: { ...identity, ...fields, ...history }, indexes, isObject: true };
}
