import type { CrmRecord } from "#org/crm/records";
import type { Moment } from "#org/crm/times";

/** What follow-up requests of a sync run rely on but don't repeat. */
export interface Run {
  /** Since when the explorer's records are asked for; empty for everything. */
  explorerSince?: Moment;
  /** When the explorer's download began: since then the next one asks. */
  explorerTime?: string;
  /** Records by criteria, of each object, while they are handed out page by page. */
  byCriteria?: Map<string, CrmRecord[]>;
  /** What a data sync hands out page by page, by the part of its answer. */
  changes?: Map<string, CrmRecord[]>;
}

/** The sync runs that are under way, by the client id that the device has given them. */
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
