import type { CrmRecord } from "#org/crm/records";
import { lastSyncOf } from "#org/service/changes";
import { criteriaObjects, recordsByCriteria } from "#org/service/device-records";
import { type Entry, textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import { RecordSet } from "#org/service/record-set";
import type { SyncEvent } from "#org/service/sync-event";

/** This many ids come in place of one record, since devices repeat the ids of all earlier pages with each request. */
const IDS_FOR_ONE = 5;

/** Records by download criteria. */
export const downloadCriteria = pagesOf(() => true);
export const newByCriteria = pagesOf(({ CreatedDate }, since) => String(CreatedDate) >= since);
export const changedByCriteria = pagesOf(({ LastModifiedDate }, since) => String(LastModifiedDate) >= since);

/** Sends first the names of the objects, then their records page by page, without those that the device has already. */
function pagesOf(isAsked: (record: CrmRecord, since: string) => boolean): SyncEvent {
  return (call) => {
    const { request, state, run } = call;
    const place = textOf(request.valueMap, "LAST_INDEX");
    if (place === undefined) {
      run.byCriteria = new Map();
      return { valueMap: [{ key: "DOWNLOAD_CRITERIA_OBJECTS", values: criteriaObjects }, ...following("0")] };
    }
    const since = lastSyncOf(request) ?? "";
    const handled = new Set(request.values);
    const length = state.switches.pageSize * IDS_FOR_ONE;
    const page: CrmRecord[] = [];
    for (let at = Number(place); at < criteriaObjects.length; at++) {
      const object = criteriaObjects[at]!;
      const records = run.byCriteria?.get(object) ?? recordsByCriteria(object, call);
      run.byCriteria?.set(object, records);
      for (const record of records) {
        if (handled.has(record.Id) || !isAsked(record, since)) continue;
        if (page.length === length) return { valueMap: [...named(page), ...following(String(at))] };
        page.push(record);
      }
    }
    return { valueMap: [...named(page), { key: "CALL_BACK", value: "false" }] };
  };
}

function named(page: CrmRecord[]): Entry[] {
  return namedRecords(new RecordSet(page));
}

function following(place: string) {
  return [
    { key: "CALL_BACK", value: "true" },
    { key: "LAST_INDEX", value: place },
  ];
}
