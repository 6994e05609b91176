/*
 * Looks up the logger on each call, not while modules load.
 */
import { KLOR } from "#lib/utils";

export function logger() {
  return KLOR.getLoggingService().getLogger("dpxsearch-ui");
}
