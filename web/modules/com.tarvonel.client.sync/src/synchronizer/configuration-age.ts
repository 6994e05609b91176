import { withFallback } from "#lib/utils";
import type { SyncService } from "../sync-manager/sync-service.ts";
import { readValues } from "./sync-settings.ts";

/**
 * Whether the office has changed the configuration since the device got it. A purge that follows an old configuration could
 * delete the wrong records. Undefined if the server doesn't say when the configuration was changed.
 */
export async function isConfigurationOld(
  server: Pick<SyncService, "getLastConfigModified">,
): Promise<boolean | undefined> {
  const keys = ["LAST_SYNC_TIME.CONFIG_SUCCESS", "LAST_SYNC_TIME.INITIAL"];
  const [stored, change] = await Promise.all([
    readValues("ClientCache", "key", keys),
    withFallback(server.getLastConfigModified(), () => undefined),
  ]);
  const changed = change?.data.valueMap?.[0]?.value;
  const known = stored[keys[0]!] || stored[keys[1]!];
  return change && Boolean(changed && known && String(changed) > known);
}
