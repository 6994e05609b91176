import { KLOR } from "#lib/utils";

/** The log of all transaction operations. */
export function logger() {
  return KLOR.getLoggingService().getLogger("dpx-offline-operations");
}

/** The reason for a failure, in words for the technician. */
export function textOf(reason: unknown): string {
  return reason instanceof Error ? reason.message : String(reason);
}
