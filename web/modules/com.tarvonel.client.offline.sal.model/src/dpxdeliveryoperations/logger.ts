import { KLOR } from "#lib/utils";

/** Where all operations of transactions write down what went wrong. */
export function logger() {
  return KLOR.getLoggingService().getLogger("dpx-offline-operations");
}
