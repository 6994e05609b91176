import { withPatience } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import type { ValueMapEntry } from "../api.ts";
import { groupByObject, readRecords } from "../sync-step/described-records.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { tryServer } from "../sync-step/server-requests.ts";
import { readTimeOfLastAnswer } from "../sync-step/sync-times.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import { pageOf, startOfNext } from "./answer-pages.ts";
import { requestWith, uploadsIn } from "./parts-of-upload.ts";
import { UPLOAD_PARTS, type UploadEntry, type UploadPart } from "./run-state.ts";

/** What steps of other modules store for a part of the upload. */
export interface RequestsOfOthers {
  request?: StoredRequest;
  requestCollection?: StoredRequest[];
  syncEvent?: ForeignResponder;
}

/** Handles the answer, if it likes. */
export interface ForeignResponder {
  responseHandler?(content: unknown): unknown;
}

export interface StoredRequest {
  data: { valueMap: UploadEntry[] };
}

const KEYS = {
  PUT_DELETE: ["PUT_DELETE"],
  PUT_INSERT: ["PUT_INSERT"],
  PUT_UPDATE: ["PUT_UPDATE", "CLIENT_OVERRIDES"],
} as const;

/**
 * Sends what steps of other modules have stored, and lets them handle the answer. It goes after the technician's work and apart
 * from it, so that neither can hold up the other, or be refused in its place. The steps at work are among those `running`.
 */
export async function sendForOthers(step: SyncStep, running: Set<Pick<SyncStep, "stop">>): Promise<void> {
  const stored = UPLOAD_PARTS.map((part) => ({ part, ...takeStored(step, part) }));
  const parts = stored.filter(({ entries }) => entries.length > 0).map(({ part, entries }) => [part, entries] as const);
  if (parts.length === 0) return;
  const request = requestWith(parts, { time: await readTimeOfLastAnswer(step), clientId: step._getClientId() });
  let further: ValueMapEntry[] | undefined = [{ key: "LAST_INDEX", value: "0" }];
  while (further && !step.__stopped) {
    const data = { ...request, valueMap: [...request.valueMap, ...further] };
    const { answer, refusal } = await tryServer(step, { methodName: "DataSyncRequest", data });
    if (refusal) step.__failInTheEnd(refusal);
    if (!answer) return;
    const page = pageOf(answer);
    for (const { part, responders } of stored) {
      for (const responder of responders) {
        if (!page[part] || step.__stopped) continue;
        const handle = async () => responder.responseHandler?.(page[part]);
        if (responder instanceof SyncStep) running.add(responder);
        const work = withPatience(responder instanceof SyncStep ? responder.__workAgain(handle) : handle());
        await work.catch((error: unknown) => step.__failInTheEnd(error, nameOf(responder)));
        if (responder instanceof SyncStep) running.delete(responder);
      }
    }
    // the other parts of the answer are news, for which the next sync asks again
    const isUnfinished = page["CALL_BACK"]?.valueMap?.some(({ value }) => UPLOAD_PARTS.includes(value as UploadPart));
    further = isUnfinished ? startOfNext(page) : undefined;
  }
  // otherwise a device that sends whole records would bring back what was there before
  const changed = uploadsIn(request).flatMap(({ part, id }) => (part === "PUT_UPDATE" ? id : []));
  if (!step.__stopped) await step._commonSyncObjectRecords(await knownAmong(step, changed), "update.incremental");
}

async function knownAmong(step: SyncStep, ids: readonly string[]): Promise<ObjectRequest[]> {
  const requests = (await groupByObject(step, ids)).map(async ({ value, values }) => {
    const rows = isTableInDatabase(value) ? await readRecords<{ Id: string }>(step, value, values, ["Id"]) : [];
    return { value, values: rows.map(({ Id }) => Id) };
  });
  return (await Promise.all(requests)).filter(({ values }) => values.length > 0);
}

function nameOf(responder: ForeignResponder): string | undefined {
  return responder instanceof SyncStep ? responder.getName() : undefined;
}

function takeStored(step: SyncStep, part: UploadPart) {
  const stored = KEYS[part].flatMap((key) => step._getState(`ONE_CALL_SYNC.${key}`) ?? []);
  for (const key of KEYS[part]) step._setState(`ONE_CALL_SYNC.${key}`, undefined);
  const requests = stored.flatMap(({ request, requestCollection }) => [request ?? [], requestCollection ?? []].flat());
  const entries = requests.flatMap((request) => {
    if (Array.isArray(request?.data?.valueMap)) return request.data.valueMap;
    step.__failInTheEnd(`A request for ${part} can't be read`);
    return [];
  });
  const responders = stored.flatMap(({ syncEvent }) => syncEvent ?? []);
  return { entries, responders: [...new Set(responders)] };
}
