import type { Crm } from "#org/crm/crm";
import type { Reply, SyncRequest } from "#org/service/envelope";
import type { Run } from "#org/service/runs";
import type { State } from "#org/state";

/** A request of the sync service with everything that answers it. */
export interface Call {
  request: SyncRequest;
  /** The org as the technician sees it; changes are signed with his device. */
  crm: Crm;
  /** What the org remembers between the requests of one sync run. */
  run: Run;
  state: State;
}

/** Answers one event of the sync service. It may come again after its answer was lost. */
export type SyncEvent = (call: Call) => Reply | Promise<Reply>;
