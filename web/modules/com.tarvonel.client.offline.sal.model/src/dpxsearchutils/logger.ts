import { KLOR } from "#lib/utils";

/** The log for failed searches, and for faults in their configuration. */
export function logger() {
  return KLOR.getLoggingService().getLogger("dpxsearch");
}
