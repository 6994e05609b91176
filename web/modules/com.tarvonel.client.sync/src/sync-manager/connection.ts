import { Deferred, type Outcome } from "#lib/utils";
import { hasConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

const EVERY = 5000;

/** Resolves if the device reports a connection, and rejects otherwise. The device answers after the given delay. */
export function checkConnectivity(params?: { delay?: number } | null): Outcome {
  const answer = new Deferred();
  hasConnection(params?.delay).done((isConnected) => (isConnected ? answer.resolve() : answer.reject()));
  return answer.promise();
}

/**
 * Reports the first state of the connection and then every change, for as long as the page lives. Returns a function for
 * checks in between. Their results are reported, too, so a screen that learns of a short break in this way also hears of its
 * end.
 */
export function watchConnection(tell: (isConnected: boolean) => void): typeof checkConnectivity {
  let last: boolean | undefined;
  const hear = (isConnected: boolean) => {
    if (last !== isConnected) tell(isConnected);
    last = isConnected;
  };
  const ask: typeof checkConnectivity = (params) =>
    checkConnectivity(params)
      .done(() => hear(true))
      .fail(() => hear(false));
  const timer = setInterval(ask, EVERY);
  (timer as { unref?(): void }).unref?.(); // outside a page, the timer mustn't keep the process alive
  return ask;
}
