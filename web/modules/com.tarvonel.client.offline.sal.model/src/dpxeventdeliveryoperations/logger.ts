import { KLOR } from "#lib/utils";

/** Where the calendar's operations write down what went wrong. */
export function logger() {
  return KLOR.getLoggingService().getLogger("DPX-EVENT-DATA-OP");
}
