import { KLOR } from "#lib/utils";

/** Where a search on the device can be followed. */
export function logger() {
  return KLOR.getLoggingService().getLogger("zavaz-search-service");
}
