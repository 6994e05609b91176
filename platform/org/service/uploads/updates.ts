import type { Crm } from "#org/crm/crm";
import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { clock, type Moment, readMoment } from "#org/crm/times";
import { readValue, type Value } from "#org/crm/values";
import { localTime } from "#org/crm/zones";
import { type Entry, entryOf, type Reply, type SyncRequest, textOf } from "#org/service/envelope";
import type { Call } from "#org/service/sync-event";
import { Outcome } from "#org/service/uploads/outcome";

interface Change {
  fields: Fields;
  /** The fields as the device held them before the change, if it sends them. */
  before?: Fields;
  /** Whether the technician has seen the conflict and insists on the change. */
  isForced: boolean;
}
type Fields = Record<string, unknown> & { Id: string };

/** Stores the technician's changes, unless somebody else has changed the same fields in the meantime. */
export function updateRecords({ valueMap = [] }: SyncRequest, { crm, state }: Call, start: number): Reply {
  const lastSync = readMoment(textOf(valueMap, "SYNC_TIME_STAMP") ?? "") ?? "";
  const outcome = new Outcome();
  // a list, since an object may come twice: with ordinary changes, and with those that the technician insists on
  const taken: Entry[] = [];
  const end = start + state.switches.pageSize;
  let count = 0;
  for (const { value: object, valueMap: [list] = [] } of valueMap.filter(({ key }) => key === "object_name")) {
    const values: string[] = [];
    const changes = changesIn(list, (text) => JSON.parse(state.insertBook.translate(crm.author, text)));
    const place = count;
    count += changes.length;
    for (const { fields, before, isForced } of changes.slice(Math.max(start - place, 0), Math.max(end - place, 0))) {
      const record = crm.find(fields.Id, { withDeleted: true });
      // the device learns this from the list of deletions
      const isToldAnyway = record?.["IsDeleted"] && isForeignTo(crm, record, lastSync);
      if (isToldAnyway && !isForced) continue;
      const isThere = record && !record["IsDeleted"];
      const isDisputable = isThere && !isForced && isForeignTo(crm, record, lastSync);
      const isObjecting = isThere && lastSync && state.switches.objections > 0;
      if (isObjecting) state.switches.objections--;
      if (isObjecting || (isDisputable && (!before || isOverwriting(record, fields, before)))) {
        outcome.refuse("CONFLICT", conflictText(record, lastSync, crm), fields.Id);
        continue;
      }
      outcome.attempt(fields.Id, () => {
        crm.update(fields.Id, fields);
        values.push(fields.Id);
      });
    }
    if (values.length > 0) taken.push({ key: String(object), values });
  }
  const next = end < count ? [{ key: "LAST_INDEX", value: String(end) }] : [];
  return { valueMap: [...taken, ...outcome.entries(), ...next] };
}

function changesIn(list: Entry | undefined, read: (text: string) => Fields): Change[] {
  const entries = list?.valueMap ?? [];
  const before = entryOf(entries, "BEFORE_SAVE")?.values;
  return entries
    .filter(({ key }) => key === "UPDATE" || key === "CLIENT_OVERRIDE")
    .map(({ key, value }, at) => ({
      fields: read(String(value)),
      before: before?.[at] ? read(before[at]) : undefined,
      isForced: key === "CLIENT_OVERRIDE",
    }));
}

/** Whether somebody else has changed the record since the device's last sync. */
function isForeignTo({ author }: Crm, { ChangedBy, LastModifiedDate }: CrmRecord, lastSync: Moment | ""): boolean {
  return ChangedBy !== author && String(LastModifiedDate) >= lastSync;
}

/** Whether the change would overwrite a value that the device has never seen, neither received nor sent. */
function isOverwriting(record: CrmRecord, fields: Fields, before: Fields): boolean {
  const object = objectOf(record.Id)!;
  return Object.keys(fields).some((name) => {
    const field = object.field(name);
    if (!field?.updateable) return false;
    const current = comparable(record[name]);
    return [before[name], fields[name]].every((known) => comparable(readValue(field, known)) !== current);
  });
}

/** Devices don't distinguish an empty field from a zero. */
function comparable(value: Value | undefined): Value {
  return value || null;
}

/** Screens parse this text to show the times in the device's own zone. */
function conflictText({ LastModifiedDate }: CrmRecord, lastSync: Moment, { zone }: Crm): string {
  const shown = (milliseconds: number) => localTime(zone, milliseconds).replace("T", " ");
  return [
    `Conflict in updating – Last modified date in Online:${shown(Date.parse(String(LastModifiedDate)))}`,
    `Last modified date in mobile device:${shown(clock())}`,
    `Last Data Sync Time:${shown(Date.parse(lastSync))}`,
  ].join("; ");
}
