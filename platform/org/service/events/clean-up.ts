import type { SyncEvent } from "#org/service/sync-event";

/** Closes a sync run. */
export const cleanUp: SyncEvent = ({ request, state }) => {
  state.runs.forget(request.value);
  return { valueMap: [] };
};
