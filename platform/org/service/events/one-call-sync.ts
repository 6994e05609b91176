import { objects } from "#org/crm/objects";
import { now, readMoment, syncTime } from "#org/crm/times";
import { type Entry, entryOf, type Reply, type SyncRequest, textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import { RecordSet } from "#org/service/record-set";
import type { Call, SyncEvent } from "#org/service/sync-event";
import { deleteRecords } from "#org/service/uploads/deletes";
import { insertRecords } from "#org/service/uploads/inserts";
import { updateRecords } from "#org/service/uploads/updates";
import {
  calendarRecords,
  changedSince,
  criteriaObjects,
  recordsByCriteria,
  remainingEvents,
} from "#org/service/wanted";

/** The groups of an answer, in the order in which the org works: first it takes in, then it tells what has changed. */
const groups: Record<Group, (call: Call) => Reply | undefined> = {
  PUT_DELETE: upload("PUT_DELETE", deleteRecords),
  PUT_INSERT: upload("PUT_INSERT", insertRecords),
  PUT_UPDATE: upload("PUT_UPDATE", updateRecords),
  GET_DELETE: deletions,
  GET_UPDATE: calendarChanges,
  GET_UPDATE_DC_OPTIMZED: otherChanges,
};
type Group = "PUT_DELETE" | "PUT_INSERT" | "PUT_UPDATE" | "GET_DELETE" | "GET_UPDATE" | "GET_UPDATE_DC_OPTIMZED";

/** What waits until the device has called web services for its new records. */
const AFTER_WEB_SERVICES: Group[] = ["PUT_UPDATE", "GET_UPDATE", "GET_UPDATE_DC_OPTIMZED"];

/** The data sync: everything that the technician has done goes up, and everything that others have done comes down. */
export const oneCallSync: SyncEvent = (call) => {
  const { valueMap } = call.request;
  const time = syncTime(now());
  const continued = entryOf(valueMap, "CALL_BACK")?.valueMap?.map(({ value }) => value as Group);
  const due = continued ?? (Object.keys(groups) as Group[]);
  const isBreak = !continued && textOf(partOf("PUT_INSERT", call)?.valueMap, "After_Insert_Web_Service") === "true";

  const answers: Entry[] = [];
  for (const group of due.filter((each) => !isBreak || !AFTER_WEB_SERVICES.includes(each))) {
    const answer = groups[group](call);
    if (answer) answers.push({ key: group, lstInternal_Response: [answer] });
  }
  const isLonger = textOf(answers.at(-1)?.lstInternal_Response?.[0]?.valueMap, "LAST_INDEX") !== undefined;
  const following = isBreak ? AFTER_WEB_SERVICES : isLonger ? [due.at(-1)!] : [];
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

function upload(name: Group, take: (part: SyncRequest, call: Call) => Reply) {
  return (call: Call): Reply | undefined => {
    const part = partOf(name, call);
    return part && take(part, call);
  };
}

function sinceOf({ request }: Call): string | undefined {
  return readMoment(textOf(request.valueMap, "LAST_SYNC_TIME") ?? "");
}

/** Whatever others have deleted. */
function deletions(call: Call): Reply | undefined {
  const since = sinceOf(call);
  if (!since) return undefined;
  const { crm } = call;
  const deleted = [...objects.values()]
    .filter(({ name, isInternal }) => !isInternal && crm.rights.knows(name))
    .flatMap(({ name }) => crm.whereAny(name, "IsDeleted", [true], { withDeleted: true }))
    .filter((record) => String(record["LastModifiedDate"]) >= since && record["ChangedBy"] !== crm.author);
  return { valueMap: namedRecords(new RecordSet(deleted)) };
}

/** Changes around the calendar, and all appointments that the device keeps, those included that have just come up. */
function calendarChanges(call: Call): Reply {
  const changed = changedSince(sinceOf(call), calendarRecords(call), call.crm);
  return { valueMap: namedRecords(changed, remainingEvents(call)) };
}

/** Changes of all other records that devices hold, page by page. */
function otherChanges(call: Call): Reply {
  const { request, run, state, crm } = call;
  const start = Number(textOf(request.valueMap, "LAST_INDEX") ?? 0);
  if (start === 0 || !run.changes) {
    const known = changedSince(sinceOf(call), calendarRecords(call), crm);
    const records = criteriaObjects.flatMap((object) => recordsByCriteria(object, call));
    run.changes = [...changedSince(sinceOf(call), records, crm)].filter((record) => !known.has(record));
  }
  const end = start + state.switches.pageSize;
  return {
    valueMap: [
      { key: "DOWNLOAD_CRITERIA_OBJECTS", values: criteriaObjects },
      ...namedRecords(new RecordSet(run.changes.slice(start, end))),
      ...(end < run.changes.length ? [{ key: "LAST_INDEX", value: String(end) }] : []),
    ],
  };
}
