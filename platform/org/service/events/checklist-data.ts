import { heldRecords, lastSyncOf } from "#org/service/changes";
import type { SyncEvent } from "#org/service/sync-event";

const CHECKLIST = "ZAVAZ__Checklist__c";

/** The checklists of all records that the device holds. */
export const checklistData: SyncEvent = (call) => {
  const since = lastSyncOf(call.request) ?? "";
  const answered = Array.from(heldRecords(call), ({ Id }) => Id);
  const checklists = call.crm
    .whereAny(CHECKLIST, "ZAVAZ__What_Id__c", answered)
    .filter(({ LastModifiedDate }) => String(LastModifiedDate) >= since)
    .map(({ Id }) => ({ attributes: { type: CHECKLIST }, Id }));
  return { values: [], valueMap: checklists.length ? [{ key: CHECKLIST, value: JSON.stringify(checklists) }] : [] };
};
