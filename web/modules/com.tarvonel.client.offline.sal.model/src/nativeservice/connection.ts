import { isTrue, type Outcome, withFallback } from "#lib/utils";
import { Facade } from "./facade.ts";

/**
 * The shortest delay, for technicians who have tapped a button and wait. A longer one makes the answer more reliable; 0 stands
 * for the usual one.
 */
export const NO_DELAY = 1;

/** Whether the device reports a connection. It answers after the delay, or after 2 seconds if none is given. Never fails. */
export function hasConnection(delay?: number, requests = Facade): Outcome<boolean> {
  return withFallback(
    requests
      .createConnectivityRequest()
      .execute({ delay })
      .then(({ data }) => isTrue(data)),
    () => false,
  );
}
