import { type Outcome, succeeds, withFallback } from "#lib/utils";
import { AT_ONCE } from "../nativeservice.ts";
import { getSyncManager } from "../utils/colleagues.ts";
import type { Failure } from "./requests.ts";

export function isConnected(): Outcome<boolean> {
  return succeeds(getSyncManager()!.checkConnectivity(AT_ONCE));
}

/** Returns the server's answer, even if it is a failure. */
export function answerOf<Reply>(work: Outcome<Reply>): Outcome<Reply | Failure> {
  return withFallback(work, (failure) => failure as Failure);
}
