import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import type { Field, FieldOptions } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";

/** The options for every field of a record's page. */
export interface RecordFieldOptions extends FieldOptions {
  /** Missing if another module creates the field. Then `fld` knows what the field refers to. */
  describe?: FieldDescribe;
  fld?: { referenceTo?: string[] | null } | null;
  /** Missing if another module creates the field. */
  meta?: Metamodel;
}

/**
 * A field of a record's page: `showStored` shows the record's value, `getStored` returns the value to store. Fires "change"
 * when the technician has changed it, which saves the record.
 */
export interface RecordField extends Field {
  showStored(value: unknown, recordId?: unknown): void;
  /** Other values that the record gets together with this one: a product determines the machine's category, for example. */
  getCompanions?(): Values;
}
