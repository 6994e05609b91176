/** The explorer reaches the device by the application's own requests; under these names others find them. */
import { KLOR } from "#lib/utils";
import * as requests from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

const names = KLOR.Package("com.tarvonel.client.asterwell.offline.sal.model.nativeservice");
names.Class("AbstractClient", requests.AbstractClient);
names.Class("Facade", requests.Facade);
names.Class("File", requests.File);
