import type { Crm } from "#org/crm/crm";
import { objects } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { type Moment, readMoment } from "#org/crm/times";
import { calendarRecords, changedSince, criteriaObjects, recordsByCriteria } from "#org/service/device-records";
import { type SyncRequest, textOf } from "#org/service/envelope";
import type { RecordSet } from "#org/service/record-set";
import type { Call } from "#org/service/sync-event";

/** When the device last synced; undefined if it asks for everything. */
export function lastSyncOf({ valueMap }: SyncRequest): string | undefined {
  return readMoment(textOf(valueMap, "LAST_SYNC_TIME") ?? "");
}

/** Records that others have deleted since the device's last sync. */
export function deletedRecords({ request, crm }: Call): CrmRecord[] {
  const names = [...objects.values()].filter(({ isInternal }) => !isInternal).map(({ name }) => name);
  return deletedAmong(names, lastSyncOf(request), crm);
}

/** The deleted records of some objects. A device that has never synced has nothing to delete. */
export function deletedAmong(names: string[], since: Moment | undefined, crm: Crm): CrmRecord[] {
  if (!since) return [];
  return names
    .flatMap((name) => crm.whereAny(name, "IsDeleted", [true], { withDeleted: true }))
    .filter((record) => String(record["LastModifiedDate"]) >= since && record["ChangedBy"] !== crm.author);
}

/** Changed appointments and tasks, and changed records that they refer to. */
export function changedInCalendar(call: Call): RecordSet {
  return changedSince(lastSyncOf(call.request), calendarRecords(call), call);
}

/** The changed records on the device, without those of `changedInCalendar`. */
export function otherChanges(call: Call): CrmRecord[] {
  const since = lastSyncOf(call.request);
  const known = changedInCalendar(call);
  const records = criteriaObjects.flatMap((object) => recordsByCriteria(object, call));
  return [...changedSince(since, records, call)].filter((record) => !known.has(record));
}

/** Whether a record has changed since the device's last sync. */
export function hasChanged({ LastModifiedDate }: CrmRecord, { request }: Call): boolean {
  return String(LastModifiedDate) >= (lastSyncOf(request) ?? "");
}

/**
 * Records that name one on the device in this field, as files name their owner: those that have changed, and all whose owner
 * has changed or is new on the device.
 */
export function changedBelongings(object: string, field: string, call: Call): CrmRecord[] {
  const held = heldRecords(call);
  const coming = changedSince(lastSyncOf(call.request), held, call);
  return call.crm
    .whereAny(object, field, idsOf(held))
    .filter((record) => hasChanged(record, call) || coming.has({ Id: String(record[field]) }));
}

export function idsOf(records: Iterable<CrmRecord>): string[] {
  return Array.from(records, ({ Id }) => Id);
}

/** All records that the technician's device holds without being asked to. */
export function heldRecords(call: Call): RecordSet {
  return calendarRecords(call).add(criteriaObjects.flatMap((object) => recordsByCriteria(object, call)));
}
