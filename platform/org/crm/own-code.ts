import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";

/** What somebody saves, or deletes. */
export interface Saving {
  object: string;
  /** As it will be written, unless the code changes it. */
  record: Record<string, Value | undefined> & { Id: string };
  /** Nothing when it is new. */
  before?: CrmRecord;
  /** The org as the person sees it who saves. */
  crm: Crm;
}

/**
 * Code that an office has written for its org. It runs before each record is written, and may change it, or refuse it by a
 * `Refusal`. What it answers runs once the record is there.
 */
export type OwnCode = (saving: Saving) => undefined | (() => void);
