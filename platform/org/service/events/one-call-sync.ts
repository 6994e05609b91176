import type { CrmRecord } from "#org/crm/records";
import { now, syncTime } from "#org/crm/times";
import { changedByCriteria, changedInCalendar, deletedRecords, lastSyncOf } from "#org/service/changes";
import { criteriaObjects, remainingEvents } from "#org/service/device-records";
import { type Entry, entryOf, type Reply, type SyncRequest, textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import { RecordSet } from "#org/service/record-set";
import type { Call, SyncEvent } from "#org/service/sync-event";
import { deleteRecords } from "#org/service/uploads/deletes";
import { insertRecords } from "#org/service/uploads/inserts";
import { updateRecords } from "#org/service/uploads/updates";

/** The groups of an answer, in the order in which the org handles them. */
const groups: Record<Group, (call: Call, start: number) => Reply | undefined> = {
  PUT_DELETE: upload("PUT_DELETE", deleteRecords),
  PUT_INSERT: upload("PUT_INSERT", insertRecords),
  GET_DELETE: deletions,
  PUT_UPDATE: upload("PUT_UPDATE", updateRecords),
  GET_UPDATE: (call, start) => ({
    valueMap: pageOf("GET_UPDATE", changedInCalendar, call, start, remainingEvents(call)),
  }),
  GET_UPDATE_DC_OPTIMZED: furtherChanges,
};
type Group = "PUT_DELETE" | "PUT_INSERT" | "PUT_UPDATE" | "GET_DELETE" | "GET_UPDATE" | "GET_UPDATE_DC_OPTIMZED";

/** This group and the later ones wait until the device has called web services for its new records. */
const AFTER_WEB_SERVICES: Group = "PUT_UPDATE";

/** The data sync: takes everything that the technician has done, and sends everything that others have done. */
export const oneCallSync: SyncEvent = (call) => {
  const { valueMap } = call.request;
  const time = syncTime(now());
  const continued = entryOf(valueMap, "CALL_BACK")?.valueMap?.map(({ value }) => value as Group);
  const due = (Object.keys(groups) as Group[]).filter((group) => continued?.includes(group) ?? true);
  const isBroken = textOf(partOf("PUT_INSERT", call)?.valueMap, "After_Insert_Web_Service") === "true";
  const breakAt = isBroken && due.includes("PUT_INSERT") ? AFTER_WEB_SERVICES : undefined;

  const answers: Entry[] = [];
  let following: Group[] = [];
  for (const [at, group] of due.entries()) {
    if (group === breakAt) {
      following = due.slice(at);
      break;
    }
    const answer = groups[group](call, at === 0 ? Number(textOf(valueMap, "LAST_INDEX") ?? 0) : 0);
    if (answer) answers.push({ key: group, lstInternal_Response: [answer] });
    if (textOf(answer?.valueMap, "LAST_INDEX") === undefined) continue;
    following = due.slice(at); // the page is full
    break;
  }
  return {
    valueMap: [
      ...(continued ? [] : [{ key: "LAST_SYNC", value: time }]),
      ...answers,
      ...(following.length > 0
        ? [{ key: "CALL_BACK", valueMap: following.map((value) => ({ key: "NEXT", value })) }]
        : []),
    ],
  };
};

function partOf(name: Group, { request }: Call): SyncRequest | undefined {
  return entryOf(request.valueMap, name)?.lstInternal_Request?.[0];
}

function upload(name: Group, take: (part: SyncRequest, call: Call, start: number) => Reply) {
  return (call: Call, start: number): Reply | undefined => {
    const part = partOf(name, call);
    return part && take(part, call, start);
  };
}

function deletions(call: Call, start: number): Reply | undefined {
  return lastSyncOf(call.request) ? { valueMap: pageOf("GET_DELETE", deletedRecords, call, start) } : undefined;
}

function furtherChanges(call: Call, start: number): Reply {
  const known = new RecordSet(call.run.changes?.get("GET_UPDATE") ?? []);
  const others = () => [...changedByCriteria(call)].filter((record) => !known.has(record));
  const page = pageOf("GET_UPDATE_DC_OPTIMZED", others, call, start);
  return { valueMap: [{ key: "DOWNLOAD_CRITERIA_OBJECTS", values: criteriaObjects }, ...page] };
}

/** Returns one page of a group. All records found for the first page are remembered for the rest of the run. */
function pageOf(
  group: Group,
  find: (call: Call) => Iterable<CrmRecord>,
  call: Call,
  start: number,
  toHold?: Iterable<[object: string, ids: string[]]>,
): Entry[] {
  const { run, state } = call;
  run.changes ??= new Map();
  const records = (start > 0 && run.changes.get(group)) || [...find(call)];
  run.changes.set(group, records);
  const end = start + state.switches.pageSize;
  const page = namedRecords(new RecordSet(records.slice(start, end)), toHold);
  return end < records.length ? [...page, { key: "LAST_INDEX", value: String(end) }] : page;
}
