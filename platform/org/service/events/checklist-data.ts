/*
 * Answers with the type and id of each changed checklist, packed into a single JSON text. Without
 * changed checklists, the valueMap is empty.
 */
import { changedBelongings } from "#org/service/changes";
import type { SyncEvent } from "#org/service/sync-event";

const CHECKLIST = "ZAVAZ__Checklist__c";

/** The changed checklists of all records on the device. */
export const checklistData: SyncEvent = (call) => {
  const checklists = changedBelongings([CHECKLIST], "ZAVAZ__What_Id__c", call).map(({ Id }) => ({
    attributes: { type: CHECKLIST },
    Id,
  }));
  return { values: [], valueMap: checklists.length ? [{ key: CHECKLIST, value: JSON.stringify(checklists) }] : [] };
};
