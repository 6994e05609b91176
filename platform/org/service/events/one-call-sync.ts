import { now, syncTime } from "#org/crm/times";
import { calendarChanges, deletedRecords, lastSyncOf, otherChanges } from "#org/service/changes";
import { type Entry, entryOf, type Reply, type SyncRequest, textOf } from "#org/service/envelope";
import { namedRecords } from "#org/service/id-lists";
import { RecordSet } from "#org/service/record-set";
import type { Call, SyncEvent } from "#org/service/sync-event";
import { deleteRecords } from "#org/service/uploads/deletes";
import { insertRecords } from "#org/service/uploads/inserts";
import { updateRecords } from "#org/service/uploads/updates";
import { criteriaObjects } from "#org/service/wanted";

/** The groups of an answer, in the order in which the org works: first it takes in, then it tells what has changed. */
const groups: Record<Group, (call: Call) => Reply | undefined> = {
  PUT_DELETE: upload("PUT_DELETE", deleteRecords),
  PUT_INSERT: upload("PUT_INSERT", insertRecords),
  PUT_UPDATE: upload("PUT_UPDATE", updateRecords),
  GET_DELETE: deletions,
  GET_UPDATE: (call) => ({ valueMap: calendarChanges(call) }),
  GET_UPDATE_DC_OPTIMZED: furtherChanges,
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

function deletions(call: Call): Reply | undefined {
  return lastSyncOf(call.request) ? { valueMap: namedRecords(new RecordSet(deletedRecords(call))) } : undefined;
}

/** Page by page: what was found first is remembered for the rest of the run. */
function furtherChanges(call: Call): Reply {
  const { request, run, state } = call;
  const start = Number(textOf(request.valueMap, "LAST_INDEX") ?? 0);
  if (start === 0 || !run.changes) run.changes = otherChanges(call);
  const end = start + state.switches.pageSize;
  return {
    valueMap: [
      { key: "DOWNLOAD_CRITERIA_OBJECTS", values: criteriaObjects },
      ...namedRecords(new RecordSet(run.changes.slice(start, end))),
      ...(end < run.changes.length ? [{ key: "LAST_INDEX", value: String(end) }] : []),
    ],
  };
}
