import type { SyncEvent } from "#org/service/sync-event";
import { PROFILE_ID } from "#org/state";

/** Whether a group of mobile technicians includes the person who signs in. Without one the sign-in ends. */
export const validateProfile: SyncEvent = ({ state }) =>
  state.switches.noProfile ? { values: [], errors: [{ errorTitle: "No mobile profile" }] } : { values: [PROFILE_ID] };
