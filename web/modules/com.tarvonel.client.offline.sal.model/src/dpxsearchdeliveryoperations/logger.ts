import { KLOR } from "#lib/utils";

/** The log of searches on the device. */
export function logger() {
  return KLOR.getLoggingService().getLogger("zavaz-search-service");
}
