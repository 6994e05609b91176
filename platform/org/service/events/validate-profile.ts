import type { SyncEvent } from "#org/service/sync-event";
import { PROFILE_ID } from "#org/state";

/** Whether the person who signs in belongs to a group of mobile technicians. If not, the sign-in ends here. */
export const validateProfile: SyncEvent = ({ state }) =>
  state.switches.noProfile ? { values: [], errors: [{ errorTitle: "No mobile profile" }] } : { values: [PROFILE_ID] };
