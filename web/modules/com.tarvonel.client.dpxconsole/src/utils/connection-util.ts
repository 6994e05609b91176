import { BaseObject } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** Asks the device whether there is a connection. The answer is always a text, "true" or "false", never a failure. */
export class ConnectionUtil extends BaseObject {
  /** The device answers after the delay, or after 2 seconds if none is given. */
  static checkConnectivity(delay?: number): Outcome<string> {
    const answer = Facade.createConnectivityRequest().execute(delay ? { delay } : {});
    return withFallback(
      answer.then(({ data }) => String(data)),
      () => "false",
    );
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.utils").Class("ConnectionUtil", ConnectionUtil);
