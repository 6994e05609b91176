import type { Crm } from "#org/crm/crm";
import type { Reply, SyncRequest } from "#org/service/envelope";
import type { Run } from "#org/service/runs";
import type { State } from "#org/state";

/** A request of the sync service, with everything needed to answer it. */
export interface Call {
  request: SyncRequest;
  /** The org as the technician sees it. Changes are signed with their device. */
  crm: Crm;
  /** What the org remembers between the requests of one sync run. */
  run: Run;
  state: State;
}

/** Answers one event of the sync service. A device sends it again if the answer got lost. */
export type SyncEvent = (call: Call) => Reply | Promise<Reply>;
