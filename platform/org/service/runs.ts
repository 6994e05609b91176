import type { CrmRecord } from "#org/crm/records";
import type { Moment } from "#org/crm/times";

/** What the later requests of a sync run depend on but don't repeat. */
export interface Run {
  /** The explorer asks for records changed since this time; undefined if it asks for all. */
  explorerSince?: Moment;
  /** When the explorer's download began: the next one asks for changes since then. */
  explorerTime?: string;
  /** The records of each object that are being sent page by page, in a download by criteria. */
  byCriteria?: Map<string, CrmRecord[]>;
  /** The records that a data sync sends page by page, by group of its answer. */
  changes?: Map<string, CrmRecord[]>;
}

/** The sync runs in progress, by the id that the device has given them. */
export class Runs {
  readonly #runs = new Map<string, Run>();

  of(clientId: string | undefined): Run {
    if (!clientId) return {};
    const run = this.#runs.get(clientId) ?? {};
    this.#runs.set(clientId, run);
    return run;
  }

  forget(clientId: string | undefined): void {
    this.#runs.delete(clientId ?? "");
  }
}
