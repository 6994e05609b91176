import { KLOR } from "#lib/utils";

/** The log of the calendar's operations. */
export function logger() {
  return KLOR.getLoggingService().getLogger("DPX-EVENT-DATA-OP");
}
