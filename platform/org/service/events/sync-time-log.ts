import { entryOf, textOf } from "#org/service/envelope";
import type { SyncEvent } from "#org/service/sync-event";

/** Takes the times that no later request could carry, and the runs that have failed since the last report. */
export const syncTimeLog: SyncEvent = ({ request, crm }) => {
  const logs: { Id: string }[] = JSON.parse(textOf(request.valueMap, "KLOR_Job_Log") || "[]");
  const known = logs.filter(({ Id }) => crm.find(Id));
  for (const { Id, ...times } of known) crm.update(Id, times);

  const failed = entryOf(request.valueMap, "KLOR_Log_Failed")?.values ?? [];
  for (const { Id } of crm.whereAny("ZAVAZ__KLOR_Job_Logs__c", "ZAVAZ__Client_Id__c", failed)) {
    crm.update(Id, { ZAVAZ__Call_Status__c: "Failed" });
  }
  return { success: true, message: `${known.length} logs updated` };
};
