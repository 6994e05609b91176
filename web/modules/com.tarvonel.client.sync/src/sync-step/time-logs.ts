/**
 * Tells the server's job log when a request was sent, when its reply came, and when that was processed. The last two times are
 * sent with a later request, or at the end of the run.
 */
import { KLOR } from "#lib/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { ServerReply, ServerRequest, ServerRequestBody, ValueMapEntry } from "../api.ts";
import { askServer } from "./server-requests.ts";
import type { SyncStep } from "./sync-step.ts";

const CONTEXTS: Record<string, string> = { INITIAL: "INITIAL SYNC", CONFIG: "CONFIG SYNC" };
const DATA_SYNC = "INCREMENTAL DATA SYNC";

declare module "../api.ts" {
  interface RunState {
    /** Times that still have to be reported to the server. */
    TIME_LOGS?: ValueMapEntry[];
  }
}

export function logContext(step: SyncStep): string {
  return CONTEXTS[step.getSyncType() ?? ""] ?? DATA_SYNC;
}

export function isTimeLogged(step: SyncStep): boolean {
  return logContext(step) !== DATA_SYNC || step.isEnableLogging();
}

/** Adds the time to a request, and the id of the run. Each further attempt gets a time of its own. */
export function addTimeLog(step: SyncStep, { methodName, data }: ServerRequest): void {
  const isService = methodName === "MetaSyncRequest" || methodName === "DataSyncRequest";
  if (typeof data !== "object" || !isService || step.getSyncType() === "PREINITIAL") return;
  if (data.eventName === "SYNC_TIME_LOG" || data.eventName === "MASTER_SYNC_LOG") return;

  const pending = step.__shared("TIME_LOGS", []).shift();
  const valueMap: ValueMapEntry[] = [
    { key: "KLOR_LOG_T1", value: new Date().toISOString() },
    { key: "KLOR_LOG_CONTEXT", value: logContext(step) },
    ...(pending ? [pending] : []),
  ];
  data.valueMap = [...(data.valueMap ?? []), { key: "KLOR_TIME_LOG", valueMap }];
  tieToRun(step, methodName, data);
}

/** Removes the id of the log entry from a reply, so that no step sees it. Returns the entry, with the time of the reply. */
export function takeTimeLog(step: SyncStep, reply: unknown): ValueMapEntry | undefined {
  const id = isTimeLogged(step) ? takeTimeLogId(reply) : undefined;
  if (!id) return undefined;
  return { key: "KLOR_LOG_ID", value: id, valueMap: [{ key: "KLOR_LOG_T4", value: new Date().toISOString() }] };
}

export function takeTimeLogId(reply: unknown): unknown {
  const { valueMap } = (reply ?? {}) as ServerReply;
  const index = Array.isArray(valueMap) ? valueMap.findIndex(({ key }) => key === "KLOR_LOG_ID") : -1;
  return index < 0 ? undefined : valueMap!.splice(index, 1)[0]!.value;
}

export function keepTimeLog(step: SyncStep, entry?: ValueMapEntry): void {
  if (!entry) return;
  entry.valueMap!.push({ key: "KLOR_LOG_T5", value: new Date().toISOString() });
  step.__shared("TIME_LOGS", []).push(entry);
}

/** Sends the times that haven't gone up with another request, and the ids of runs that have failed. */
export async function sendTimeLogs(step: SyncStep): Promise<void> {
  const pending = step.__shared("TIME_LOGS", []).splice(0);
  if (!isTimeLogged(step) || pending.length === 0) return;

  const failedIds = await takeFailedRequestIds(step);
  const valueMap: ValueMapEntry[] = [{ key: "KLOR_Job_Log", value: JSON.stringify(pending.map(jobLog)) }];
  if (failedIds.length > 0) valueMap.push({ key: "KLOR_Log_Failed", values: failedIds });
  const data = { eventType: "SYNC", eventName: "SYNC_TIME_LOG", value: step._getClientId(), valueMap };
  const farewell = { canFail: true, isFarewell: true, mayBeSilent: true };
  const reply = await askServer(step, { methodName: "DataSyncRequest", data, ...farewell });
  step.__logger.info(`SYNC_TIME_LOG returned success:${reply?.success}, message: ${reply?.message}`);
}

export function valueByKey(valueMap: ValueMapEntry[] | undefined, key: string): unknown {
  return valueMap?.find((entry) => entry.key === key)?.value ?? null;
}

async function takeFailedRequestIds(step: SyncStep): Promise<string[]> {
  const key = "LAST_FAILED_REQUEST_IDS";
  const own = step._getClientId();
  const ofRun = [...(step._getState(key) ?? [])];
  if (own && ofRun.includes(own)) ofRun.splice(ofRun.indexOf(own), 1);
  step._setState(key, []);
  const stored = KLOR.toObject(await Cache.readFromDBCache(key));
  await Cache.writeToDBCache(key, JSON.stringify(""));
  return [...ofRun, ...(Array.isArray(stored) ? stored.filter((id) => id !== own) : [])];
}

function tieToRun(step: SyncStep, methodName: string, data: ServerRequestBody): void {
  const id = step._getClientId();
  if (methodName === "MetaSyncRequest" && data.eventType === "SYNC" && data.eventName === "DPX_METADATA") {
    data.valueMap!.push({ key: "SYNC_REQUEST_ID", value: id });
  } else if (data.value && data.value !== id) {
    throw new Error(`The value of ${data.eventName} is not the client id: ${data.value}`);
  } else {
    data.value = id;
  }
}

function jobLog({ value, valueMap = [] }: ValueMapEntry): object {
  const timeOf = (name: string) => valueMap.find(({ key }) => key === name)?.value ?? null;
  const field = (name: string) => `${KLOR.OrgNamespace}__${name}__c`;
  return {
    attributes: { type: field("KLOR_Job_Logs") },
    Id: value,
    [field("Call_Status")]: "Completed",
    [field("Client_Response_Receive_Timestamp")]: timeOf("KLOR_LOG_T4"),
    [field("Client_Response_Processing_Timestamp")]: timeOf("KLOR_LOG_T5"),
  };
}
