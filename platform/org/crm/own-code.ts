import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";

/** A record that somebody saves or deletes. */
export interface Saving {
  object: string;
  /** The record as it will be written, unless the code changes it. */
  record: Record<string, Value | undefined> & { Id: string };
  /** Undefined if the record is new. */
  before?: CrmRecord;
  /** The org as seen by the person who saves. */
  crm: Crm;
}

/**
 * Code that an office has written for its org. It runs before each record is written, and may change the record, or refuse it
 * by throwing a `Refusal`. If it returns a function, that runs once the record is written.
 */
export type OwnCode = (saving: Saving) => undefined | (() => void);
