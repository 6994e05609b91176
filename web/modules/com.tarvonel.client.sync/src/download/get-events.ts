import { KLOR } from "#lib/utils";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { askServer } from "../sync-step/server-requests.ts";
import type { ServiceData } from "../sync-step/service-data.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { type ChangeKind, noteServerTime, readLastSyncTime } from "../sync-step/sync-times.ts";
import { SyncStep } from "../sync-step.ts";

/** Members of a reply that don't name objects. */
const OTHERS = ["LAST_SYNC", "KLOR_LOG_ID", "GET_UPDATE_LST"];

export interface EventQuestion {
  eventName: string;
  clientId?: string;
  lastSyncTime?: string;
  /** If given, the time of the reply also becomes the last sync time for changes of this kind. */
  lastSyncTimeType?: ChangeKind;
  /** For steps of other modules that don't await the answer. Also gets the reply as it came. */
  handler?(result: ServiceData, reply: ServerReply | null): unknown;
}

/** A part of a reply about one object. Instead of a part there may be just the text of its `Fields`. */
interface Part {
  /** The JSON text of a list of records. If there are several, `Fields` is the last, and `Fields_` holds all. */
  Fields?: string;
  Fields_?: string[];
  /** Likewise, the list of all records of the object that the technician should have. */
  REC_IDS?: string;
  REC_IDS_?: string[];
}

interface Listed {
  ids: string[];
  /** The ids of all records that the technician should have, if the server names them. */
  allowed?: Set<string>;
}

/** Downloads the technician's appointments and tasks, with the records that they are about. */
export class SyncGetEvents extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    const result = await this._syncGetEvents({ eventName: "EVENT_SYNC" });
    await this._commonSyncObjectRecords(this._resultToObjectReqs(result), "insert");
  }

  async _syncGetEvents(question: EventQuestion): Promise<ServiceData> {
    const { eventName, clientId, lastSyncTime, lastSyncTimeType } = question;
    const valueMap: ValueMapEntry[] = lastSyncTime ? [{ key: "LAST_SYNC_TIME", value: lastSyncTime }] : [];
    const reply = await askServer(this, {
      methodName: "DataSyncRequest",
      data: { eventType: "SYNC", eventName, value: clientId, valueMap },
    });
    const result = serviceDataToObject(reply);
    if (reply && Object.keys(result).length === 0) throw new Error(`The server has no answer to ${eventName}`);
    // the next sync would miss what lies between the last one and any other time, unless this run fetches everything
    const isComplete = this._isInitialSync() || lastSyncTime === (await readLastSyncTime(this, lastSyncTimeType));
    if (isComplete) noteServerTime(this, result["LAST_SYNC"], lastSyncTimeType);
    if (eventName === "EVENT_SYNC") await this.__filterExtraEvents(result);
    await question.handler?.call(this, result, reply);
    return result;
  }

  /** Asks what has happened at the server since the last sync, or since another time. */
  async __syncGetChanges(kind: "DELETE" | "INSERT" | "UPDATE", since?: unknown): Promise<ServiceData> {
    const lastSyncTime = since ? String(since) : await readLastSyncTime(this, kind);
    const question = { eventName: `GET_${kind}`, clientId: this._getClientId(), lastSyncTime, lastSyncTimeType: kind };
    return this._syncGetEvents(question);
  }

  /**
   * Removes appointments that the technician no longer has from a reply. The next data sync will ask for changes since this
   * moment.
   */
  async __filterExtraEvents(result: ServiceData): Promise<void> {
    const update = await this.__syncGetChanges("UPDATE", result["LAST_SYNC"]);
    const allowed = listedIn(update["Event"]).allowed;
    const records = namedIn(result["Event"]).filter((id) => allowed?.has(id));
    result["Event"] = { Fields: JSON.stringify(records.map((Id) => ({ Id }))) };
  }

  /** The ids that a reply names, by object. */
  _resultToObjectReqs(result: ServiceData): ObjectRequest[] {
    return Object.entries(result)
      .filter(([name, value]) => value && !OTHERS.includes(name))
      .map(([name, value]) => ({ value: name, values: namedIn(value) }));
  }
}

/** The ids that a reply lists for one object, without those that the technician shouldn't have. */
export function namedIn(value: unknown): string[] {
  const { ids, allowed } = listedIn(value);
  return allowed ? ids.filter((id) => allowed.has(id)) : ids;
}

/** An object may come in any number of parts. */
export function listedIn(value: unknown): Listed {
  const parts = [value ?? []].flat().map((part): Part => (typeof part === "string" ? { Fields: part } : part));
  const ids = listsIn(parts.flatMap(({ Fields, Fields_ = [Fields] }) => Fields_));
  const allowed = listsIn(parts.flatMap(({ REC_IDS, REC_IDS_ = [REC_IDS] }) => REC_IDS_));
  return { ids: [...new Set(ids.flat())], allowed: allowed.length > 0 ? new Set(allowed.flat()) : undefined };
}

/** The ids in each text that is a list of records. */
function listsIn(texts: (string | undefined)[]): string[][] {
  const lists = texts.map((text) => KLOR.toObject<{ Id: string }[]>(text)).filter(Array.isArray);
  return lists.map((records) => records.map(({ Id }) => Id).filter(Boolean));
}

takeCallbacks(SyncGetEvents, ["__filterExtraEvents"]);

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetEvents", SyncGetEvents);
