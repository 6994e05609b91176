import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import type { Field, FieldOptions } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";

/** What every field of a record's page is made with. */
export interface RecordFieldOptions extends FieldOptions {
  describe: FieldDescribe;
  meta: Metamodel;
}

/**
 * A field of a record's page: `showStored` takes what the record holds, `getStored` answers what it shall hold. It fires
 * "change" when the technician has changed it, which saves the record.
 */
export interface RecordField extends Field {
  showStored(value: unknown, recordId?: unknown): void;
  /** What else the record gets with the value: a product brings its category along. */
  getCompanions?(): Values;
}
