import { KLOR, withFallback } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";

/** Leads from the results to a record. One that can't be shown has told so itself. */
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
