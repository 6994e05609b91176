import { KLOR } from "#lib/utils";
import { translatePage, translatePageWords } from "#toolkit/core/texts";

interface OrgAnswer {
  StatusCode?: number;
  ResponseBody?: unknown;
}

/**
 * Why a download has failed, in a sentence for the technician. The failure may be the org's whole answer, or have the reason
 * nested in it.
 */
export function reasonIn(failure: unknown): string {
  const reason = KLOR.toObject<unknown>((failure as { error?: unknown } | undefined)?.error ?? failure);
  if (reason === "No answer") return translatePage("TAG0058", "No connection. Try again later.");
  const { ResponseBody } = Object(reason) as OrgAnswer;
  const [refusal] = [KLOR.toObject<unknown>(ResponseBody)].flat() as { message?: string }[];
  const sentence = typeof reason === "string" ? reason : refusal?.message;
  return sentence || translatePageWords("Unknown error. ");
}
