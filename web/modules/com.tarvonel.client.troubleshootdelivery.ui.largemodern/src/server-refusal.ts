import { escapeMarkup, KLOR } from "#lib/utils";
import type { Failure } from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";
import { translateSearchWords } from "#toolkit/core/texts";

export interface Refusal {
  errorCode?: string;
  message?: string;
}

/** The server's message, if it has answered at all. The device wraps its reply twice. */
export function refusalIn({ error }: Failure): Refusal | undefined {
  const reply = KLOR.toObject<unknown>((error as { error?: unknown } | undefined)?.error);
  const refusals = KLOR.toObject<unknown>((reply as { ResponseBody?: unknown } | undefined)?.ResponseBody);
  return Array.isArray(refusals) ? (refusals[0] as Refusal | undefined) : undefined;
}

/** Shows the reason for a failure in the server's words. */
export function tellFailure(failure: Failure): void {
  const message = refusalIn(failure)?.message;
  KLOR.Msg.toast({ text: message ? escapeMarkup(message) : translateSearchWords("Server Error") });
}
