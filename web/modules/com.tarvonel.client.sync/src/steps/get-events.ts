import { KLOR } from "#lib/utils";
import type { ValueMapEntry } from "../api.ts";
import type { ObjectRequest } from "../syncevent/record-downloads.ts";
import type { ServiceData } from "../syncevent/service-data.ts";
import type { ChangeKind } from "../syncevent/sync-times.ts";
import { SyncEvent } from "../syncevent.ts";

/** Members of an answer that are no objects. */
const OTHERS = ["LAST_SYNC", "KLOR_LOG_ID", "GET_UPDATE_LST"];

export interface EventQuestion {
  eventName: string;
  clientId?: string;
  lastSyncTime?: string;
  /** The server's time of the answer also counts as that of the last changes of this kind. */
  lastSyncTimeType?: ChangeKind;
}

/** What the server says of one object. */
interface Listed {
  /** A part, and in `Fields_` all of them when there are several: JSON texts of records. */
  Fields?: string;
  Fields_?: string[];
  /** All records of the object that the technician shall have. */
  REC_IDS?: string;
}

/** Downloads the technician's appointments and tasks, with the records that they are about. */
export class SyncGetEvents extends SyncEvent {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    const result = await this._syncGetEvents({ eventName: "EVENT_SYNC" });
    await this._commonSyncObjectRecords(this._resultToObjectReqs(result), "insert");
  }

  async _syncGetEvents(question: EventQuestion): Promise<ServiceData> {
    const { eventName, clientId, lastSyncTime, lastSyncTimeType } = question;
    const valueMap: ValueMapEntry[] = lastSyncTime ? [{ key: "LAST_SYNC_TIME", value: lastSyncTime }] : [];
    const reply = await this._initHTTPServiceRequest({
      methodName: "DataSyncRequest",
      data: { eventType: "SYNC", eventName, value: clientId, valueMap },
    });
    const result = this._serviceDataToObject(reply);
    if (reply && Object.keys(result).length === 0) throw new Error(`The server has no answer to ${eventName}`);
    this._setLastSyncTime(result["LAST_SYNC"], lastSyncTimeType);
    if (eventName === "EVENT_SYNC") await this.__filterExtraEvents(result);
    return result;
  }

  /** Takes out appointments that the technician no longer has. The next data sync will ask for changes since this moment. */
  async __filterExtraEvents(result: ServiceData): Promise<void> {
    const update = await this._syncGetEvents({
      eventName: "GET_UPDATE",
      clientId: this._getClientId(),
      lastSyncTime: result["LAST_SYNC"] as string | undefined,
      lastSyncTimeType: "UPDATE",
    });
    const allowed = idsIn(listed(update["Event"]).REC_IDS);
    const { Fields, Fields_ = [], ...event } = listed(result["Event"]);
    const records = [Fields, ...Fields_].flatMap(recordsIn).filter(({ Id }) => allowed.has(Id));
    result["Event"] = { ...event, Fields: JSON.stringify(records) };
  }

  /** The ids that an answer names, by object. */
  _resultToObjectReqs(result: ServiceData): ObjectRequest[] {
    return Object.entries(result)
      .filter(([name, value]) => value && !OTHERS.includes(name))
      .map(([name, value]) => {
        const { REC_IDS } = listed(value);
        const allowed = REC_IDS ? idsIn(REC_IDS) : undefined;
        return { value: name, values: namedIn(value).filter((id) => allowed?.has(id) ?? true) };
      });
  }
}

/** The ids in what an answer says of one object, in however many parts. */
export function namedIn(value: unknown): string[] {
  const { Fields, Fields_ = [Fields] } = listed(value);
  const ids = Fields_.flatMap(recordsIn).map(({ Id }) => Id);
  return [...new Set(ids)].filter(Boolean);
}

function listed(value: unknown): Listed {
  return typeof value === "string" ? { Fields: value } : ((value ?? {}) as Listed);
}

function idsIn(text?: string): Set<string> {
  return new Set(recordsIn(text).map(({ Id }) => Id));
}

function recordsIn(text?: string): { Id: string }[] {
  const records = KLOR.toObject(text);
  return Array.isArray(records) ? records : [];
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetEvents", SyncGetEvents);
