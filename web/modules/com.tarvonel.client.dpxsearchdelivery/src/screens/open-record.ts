import { KLOR, withFallback } from "#lib/utils";
import type { ShellApplication } from "#modules/com.tarvonel.client.dpxconsole/src/screens";

/** Opens a record from the list on the screen. If that fails, the code that opens records tells the technician. */
export async function openRecord(key: string): Promise<void> {
  if (!key) {
    const logger = KLOR.getLoggingService().getLogger("dpxsearch-ui");
    logger.warning(`Record Id not found in Field List to open the record:${key}`);
    return;
  }
  const view = KLOR.getCurrentApplication<ShellApplication>()!.getCurrentView()!;
  if (view.isApplicationBlocked()) return;
  const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!;
  view.blockApplication();
  await withFallback(opener.showRecord({ key, objectName: "" }), () => undefined);
  view.unblockApplication();
}
