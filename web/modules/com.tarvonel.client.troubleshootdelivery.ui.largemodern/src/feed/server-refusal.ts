import { KLOR } from "#lib/utils";
import type { Failure } from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";

export interface Refusal {
  errorCode?: string;
  message?: string;
}

/** What the server has said, if it has answered at all. The device wraps its reply twice. */
export function refusalIn({ error }: Failure): Refusal | undefined {
  const reply = KLOR.toObject<unknown>((error as { error?: unknown } | undefined)?.error);
  const refusals = KLOR.toObject<unknown>((reply as { ResponseBody?: unknown } | undefined)?.ResponseBody);
  return Array.isArray(refusals) ? (refusals[0] as Refusal | undefined) : undefined;
}
