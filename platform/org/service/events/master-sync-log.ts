import type { SyncEvent } from "#org/service/sync-event";

/** Opens a sync run. A run that failed comes again under its old id, and starts over. */
export const masterSyncLog: SyncEvent = ({ request, state }) => {
  state.runs.forget(request.value);
  return {
    valueMap: [
      { key: "USAGE_LOGGING_ENABLED", value: state.switches.usageLogging },
      { key: "TOOLS_SERVER_URL", value: state.address },
    ],
  };
};
