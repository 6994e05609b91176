import { KLOR } from "#lib/utils";

/** Where searches write down what is wrong with their configuration, and what went wrong. */
export function logger() {
  return KLOR.getLoggingService().getLogger("dpxsearch");
}
