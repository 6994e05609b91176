import { KLOR } from "#lib/utils";

/** Where all operations of transactions write down what went wrong. */
export function logger() {
  return KLOR.getLoggingService().getLogger("dpx-offline-operations");
}

/** Why something failed, for answers that tell a person. */
export function textOf(reason: unknown): string {
  return reason instanceof Error ? reason.message : String(reason);
}
