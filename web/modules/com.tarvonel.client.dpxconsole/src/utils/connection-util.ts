import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Deferred, type Outcome } from "#lib/utils/deferred";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** Asks the device for a connection. The answer is always a text, "true" or "false", never a failure. */
export class ConnectionUtil extends BaseObject {
  /** The device waits for the delay, 2 seconds where none is given, before it answers. */
  static checkConnectivity(delay?: number): Outcome<string> {
    const answer = Facade.createConnectivityRequest().execute(delay ? { delay } : {});
    return Deferred.of(
      answer.then(
        ({ data }) => String(data),
        () => "false",
      ),
    ) as Outcome<string>;
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.utils").Class("ConnectionUtil", ConnectionUtil);
