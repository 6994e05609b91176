/** Everything that a page needs to talk to its container, in one script. */
import "#lib/framework";
import "#modules/com.tarvonel.client.native.laptop/src/module";

export { AbstractApplication, catchFailures } from "#lib/api";
export { keepCovered } from "#lib/api/failures";
export { sql } from "#lib/utils/sql";
export { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
