import { syncTime } from "#org/crm/times";
import type { SyncEvent } from "#org/service/sync-event";

/** When the configuration was last changed. Devices with an older one don't purge. */
export const syncConfigLmd: SyncEvent = ({ crm, state }) => {
  const changes = crm.all("ZAVAZ__Tarvonel_Processes__c").map(({ LastModifiedDate }) => String(LastModifiedDate));
  const newest = state.switches.newerConfiguration ?? changes.sort().at(-1)!;
  return { valueMap: [{ key: "LAST_MODIFIED", value: syncTime(newest) }] };
};
