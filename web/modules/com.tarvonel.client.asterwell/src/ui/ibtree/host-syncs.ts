import type { Event } from "#lib/api";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import { resetAllJSCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/memory-cache";

/**
 * Calls back after each sync of the application around the explorer, which syncs for both. Even a failed sync may have changed
 * records.
 */
export function afterHostSyncs(callback: (hasNewConfiguration: boolean) => void): void {
  const syncs = host()?.KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
  if (!syncs) return;
  const follow = ({ data }: Event<{ syncType?: string }>) => {
    const hasNewConfiguration = ["INITIAL", "CONFIG"].includes(data?.syncType ?? "");
    if (hasNewConfiguration) resetAllJSCaches();
    callback(hasNewConfiguration);
  };
  syncs.bind("SYNC_STOPPED", follow);
  addEventListener("pagehide", () => syncs.unbind("SYNC_STOPPED", follow));
}
