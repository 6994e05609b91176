import type { Crm } from "#org/crm/crm";
import { objectOf, objects } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { type Moment, readMoment } from "#org/crm/times";
import {
  calendarRecords,
  criteriaObjects,
  EVENTS,
  heldAmong,
  isEverywhere,
  latestStart,
  recordsByCriteria,
  withContext,
} from "#org/service/device-records";
import { type SyncRequest, textOf } from "#org/service/envelope";
import { RecordSet } from "#org/service/record-set";
import type { Call } from "#org/service/sync-event";
import { stockOf, technicianOf } from "#org/service/technician";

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

/**
 * Changed appointments and tasks, together with the records that they refer to: a new appointment brings its old work order. So
 * does an appointment that was planned long ago, when its day comes near.
 */
export function changedInCalendar(call: Call): RecordSet {
  const since = lastSyncOf(call.request);
  const records = calendarRecords(call);
  if (!since || hasChanged(technicianOf(call.crm), since)) return records; // perhaps they are a colleague's
  const latest = latestStart(Date.parse(since), call.state);
  const wasTooFarAhead = (record: CrmRecord) =>
    Object.values(EVENTS).some(({ start }) => start in record && String(record[start]) > latest);
  return withContext(
    call.crm,
    [...records].filter((record) => hasChanged(record, since) || wasTooFarAhead(record)),
  );
}

/**
 * Changed records that devices hold by criteria, together with the records that they refer to, except for those that all devices
 * have already. A technician who gets another van gets everything in it.
 */
export function changedByCriteria(call: Call): RecordSet {
  const { crm, request } = call;
  const since = lastSyncOf(request);
  if (!since) return new RecordSet(criteriaObjects.flatMap((object) => recordsByCriteria(object, call)));
  const newVan = hasChanged(technicianOf(crm), since) ? stockOf(crm) : undefined;
  const changed = criteriaObjects.flatMap((object) => {
    const inVan = newVan ? crm.whereAny(object, "ZAVAZ__Location__c", [newVan.Id]) : [];
    return recordsByCriteria(object, call, [...crm.changedSince(object, since), ...inVan]);
  });
  const isThere = (record: CrmRecord) => isEverywhere(objectOf(record.Id)!.name) && !hasChanged(record, since);
  return new RecordSet([...withContext(crm, changed)].filter((record) => !isThere(record)));
}

/** Whether a record has changed since that time. */
export function hasChanged(record: CrmRecord | undefined, since: Moment): boolean {
  return String(record?.["LastModifiedDate"] ?? "") >= since;
}

/** The records of an object that have changed since the device's last sync. */
export function changesOf(object: string, { crm, request }: Call): CrmRecord[] {
  return crm.changedSince(object, lastSyncOf(request) ?? "");
}

/**
 * Records of these objects that name one on the device in this field, as files name their owner: those that have changed, and all
 * whose owner has changed or is new on the device.
 */
export function changedBelongings(names: string[], field: string, call: Call): CrmRecord[] {
  // if the device asks for everything, all records count as changed
  const coming = lastSyncOf(call.request) ? idsOf(changedInCalendar(call).add(changedByCriteria(call))) : [];
  const found = names.flatMap((name) => [...changesOf(name, call), ...call.crm.whereAny(name, field, coming)]);
  return belongings([...new Set(found)], field, call);
}

/** Those of the records that name one on the device in this field. */
export function belongings(records: CrmRecord[], field: string, call: Call): CrmRecord[] {
  const owners = new Set(records.map((record) => record[field]));
  const held = heldAmong(
    [...owners].flatMap((id) => call.crm.find(id) ?? []),
    call,
  );
  return records.filter((record) => held.has({ Id: String(record[field]) }));
}

export function idsOf(records: Iterable<CrmRecord>): string[] {
  return Array.from(records, ({ Id }) => Id);
}
