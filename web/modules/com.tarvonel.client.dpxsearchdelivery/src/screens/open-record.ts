import { KLOR, withFallback } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";

/** Opens a record from the results. If that fails, the code that opens records tells the technician. */
export async function openRecord(key: string, view: View): Promise<void> {
  if (!key) {
    const logger = KLOR.getLoggingService().getLogger("dpxsearch-ui");
    logger.warning(`Record Id not found in Field List to open the record:${key}`);
    return;
  }
  if (view.isApplicationBlocked()) return;
  const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!;
  view.blockApplication();
  await withFallback(opener.showRecord({ key, objectName: "" }), () => undefined);
  view.unblockApplication();
}
