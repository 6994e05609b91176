/*
 * Gives the code of this folder its logger, fetched by name from the logging service at each call.
 */
import { KLOR } from "#lib/utils";

export function logger() {
  return KLOR.getLoggingService().getLogger("com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils");
}
