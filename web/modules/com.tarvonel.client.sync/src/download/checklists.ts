import { KLOR } from "#lib/utils";
import type { ServerReply, ServerRequestBody, ValueMapEntry } from "../api.ts";
import { runExtension } from "../extensions/run-extension.ts";
import { declareSteps } from "../sync-step/declare-steps.ts";
import type { DownloadAction, ObjectRequest } from "../sync-step/record-downloads.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { readLastSyncTime } from "../sync-step/sync-times.ts";
import { copyOf, hasCopy } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import { namedIn } from "./get-events.ts";

/** Entries of a reply that the next request has to repeat. The first two also announce another page. */
const PLACES = ["PARTIAL_EXECUTED_OBJECT", "PARTIAL_EXECUTED_CHECKLIST"];
const SENT_BACK = [...PLACES, "LEVEL"];

interface ChecklistQuestion {
  lastSyncTime?: string | null;
  action?: DownloadAction | null;
}

/** Downloads the checklists that technicians have answered. The server lists them page by page. */
export class SyncGetChecklistData extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    // if the device has no such table, the technician isn't allowed to see checklists
    if (!hasCopy(this, KLOR.getCustomObjectName("Checklist"))) return;
    await this._syncGetChecklistData();
  }

  /** Downloads all checklists, or those that have changed since a time. */
  async _syncGetChecklistData(params?: ChecklistQuestion | null): Promise<void> {
    const { lastSyncTime, action } = params ?? {};
    await this._commonSyncObjectRecords([await this.__listChecklists(lastSyncTime)], action ?? "insert");
  }

  async __listChecklists(lastSyncTime?: string | null): Promise<ObjectRequest> {
    const since = lastSyncTime ? [{ key: "LAST_SYNC_TIME", value: lastSyncTime }] : [];
    const listed: ObjectRequest = { value: KLOR.getCustomObjectName("Checklist"), values: [] };
    let question: ServerRequestBody | undefined = { valueMap: since };
    while (question) {
      const reply: ServerReply | null = await askServer(this, {
        methodName: "DataSyncRequest",
        data: { eventType: "SYNC", eventName: "SYNC_CHECKLIST_DATA", ...question },
      });
      if (!reply) return { ...listed, values: [] }; // the next run asks for all of them again
      const entries: ValueMapEntry[] = reply.valueMap ?? [];
      for (const { key, value } of entries) if (key === listed.value) listed.values.push(...namedIn(value));
      const sentBack = entries.filter(({ key = "" }) => SENT_BACK.includes(key));
      question = entries.some(announcesMore) ? { values: reply.values, valueMap: [...sentBack, ...since] } : undefined;
    }
    return listed;
  }
}

/** Downloads what has changed since the last sync. */
export class SyncChecklistIncremental extends SyncGetChecklistData {
  protected override async perform(): Promise<void> {
    const lastSyncTime = await readLastSyncTime(this, "UPDATE");
    if (lastSyncTime) await this._syncGetChecklistData({ lastSyncTime, action: "update.incremental" });
  }
}

/** Makes a process record of each checklist in the configuration, since answered checklists refer to these. */
export class PopulateTarvonelProcessForChecklist extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG039", "Downloading Mobile Configuration"] as const;

  protected override async perform(): Promise<void> {
    const tables = ["SFProcess", KLOR.getCustomObjectName("Tarvonel_Processes")].map((table) =>
      hasCopy(this, table) ? copyOf(table) : table,
    );
    await runExtension(this, "TarvonelProcessForChecklistExtension", { tables });
  }
}

function announcesMore({ key = "", value, values }: ValueMapEntry): boolean {
  return PLACES.includes(key) && Boolean(value || values?.length);
}

declareSteps("syncchecklist", {
  SyncGetChecklistData,
  SyncChecklistIncremental,
  PopulateTarvonelProcessForChecklist,
});
