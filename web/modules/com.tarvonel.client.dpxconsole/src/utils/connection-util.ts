import { BaseObject } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import { hasConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** Asks the device whether there is a connection. The answer is always a text, "true" or "false", never a failure. */
export class ConnectionUtil extends BaseObject {
  /** The device answers after the delay, or after 2 seconds if none is given. */
  static checkConnectivity(delay?: number): Outcome<string> {
    return hasConnection(delay).then(String);
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.utils").Class("ConnectionUtil", ConnectionUtil);
