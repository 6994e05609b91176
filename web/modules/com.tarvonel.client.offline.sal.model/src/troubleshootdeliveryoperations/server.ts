import { type Outcome, withFallback } from "#lib/utils";
import type { Failure } from "./requests.ts";

/** Returns the server's answer, even if it is a failure. */
export function answerOf<Reply>(work: Outcome<Reply>): Outcome<Reply | Failure> {
  return withFallback(work, (failure) => failure as Failure);
}
