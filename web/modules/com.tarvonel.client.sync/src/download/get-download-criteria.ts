import { isTrue, KLOR } from "#lib/utils";
import type { ValueMapEntry } from "../api.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { askServer } from "../sync-step/server-requests.ts";
import type { ServiceData } from "../sync-step/service-data.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { readLastSyncTime } from "../sync-step/sync-times.ts";
import { SyncStep } from "../sync-step.ts";
import { listedIn } from "./get-events.ts";

export interface CriteriaQuestion {
  eventName: string;
  lastSyncTime?: string;
  /** The place in the answer at which the server goes on. */
  lastIndex?: unknown;
  /** The objects that have criteria, if an earlier answer has named them. */
  objectNames?: readonly string[];
  /** Called with the records that each page names. */
  handler(requests: ObjectRequest[]): unknown;
}

/** Downloads the records that the org's criteria choose for the technician. */
export class SyncGetDownloadCriteria extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  /** The ids on earlier pages of the answer. The server leaves them out of later ones. */
  __processedIds: string[] = [];

  protected override async perform(): Promise<void> {
    await this._syncGetDownloadCriteria({
      eventName: "DOWNLOAD_CREITERIA_SYNC",
      handler: (requests) => this._commonSyncObjectRecords(requests, "insert"),
    });
  }

  /** Asks for new or changed records since the last sync. */
  async __syncGetChosenChanges(kind: "INSERT" | "UPDATE", handler: CriteriaQuestion["handler"]): Promise<void> {
    const lastSyncTime = await readLastSyncTime(this, kind);
    await this._syncGetDownloadCriteria({ eventName: `GET_${kind}_DOWNLOAD_CRITERIA`, lastSyncTime, handler });
  }

  /** Goes through all pages. The first one names the objects that have criteria. */
  async _syncGetDownloadCriteria(question: CriteriaQuestion): Promise<void> {
    const { eventName, lastSyncTime, handler } = question;
    const downloads: unknown[] = [];
    let objectNames = question.objectNames ?? [];
    let place: unknown = question.lastIndex ?? undefined;
    for (let isLast = false; !isLast; ) {
      const valueMap: ValueMapEntry[] = [];
      if (lastSyncTime) valueMap.push({ key: "LAST_SYNC_TIME", value: lastSyncTime });
      if (place !== undefined) valueMap.push({ key: "LAST_INDEX", value: place });
      const data = {
        eventType: "SYNC",
        eventName,
        value: this._getClientId(),
        values: [...this.__processedIds],
        valueMap,
      };
      const reply = await askServer(this, { methodName: "DataSyncRequest", data });
      const result = serviceDataToObject(reply);
      const named = result["DOWNLOAD_CRITERIA_OBJECTS"] as string | string[] | undefined;
      if (named) objectNames = [named].flat();
      else downloads.push(this.__guard(() => handler.call(this, this._objectsToObjectReqs(result, objectNames))));
      this.__onInfo(`Download Criteria Objects length :${objectNames.length}`);
      place = result["LAST_INDEX"];
      isLast = !hasMore(result) || objectNames.length === 0;
    }
    this.__processedIds = [];
    await Promise.all(downloads);
  }

  /** An object's name may be followed by a comma and further text. */
  _objectsToObjectReqs(result: ServiceData, objectNames: readonly string[] = []): ObjectRequest[] {
    return objectNames.flatMap((entry) => {
      const [value = ""] = entry.split(",");
      if (!result[value]) return [];
      const values = listedIn(result[value]).ids;
      this.__processedIds = [...new Set([...this.__processedIds, ...values])];
      return [{ value, values }];
    });
  }
}

/** Whether another page follows. */
export function hasMore(result: ServiceData): boolean {
  return isTrue(result["CALL_BACK"]);
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetDownloadCriteria", SyncGetDownloadCriteria);
