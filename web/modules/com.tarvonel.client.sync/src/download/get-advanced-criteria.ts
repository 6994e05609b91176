import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { ValueMapEntry } from "../api.ts";
import { readIds } from "../sync-step/described-records.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { deleteRecordById } from "../sync-step/record-writes.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { partsOf, type ServiceData, serviceDataToObject } from "../sync-step/service-data.ts";
import { SyncStep } from "../sync-step.ts";
import { hasMore } from "./get-download-criteria.ts";

/** Members of a reply that don't name objects. */
const OTHERS = ["CALL_BACK", "DELETE", "PARTIAL_EXECUTED_OBJECT"];

export interface AdvancedQuestion {
  /** If given, the server reports only changes since then, and records that the device already has go to `updateHandler`. */
  lastSyncTime?: string;
  insertHandler(requests: ObjectRequest[]): unknown;
  updateHandler?(requests: ObjectRequest[]): unknown;
  deleteHandler(ids: string[]): unknown;
}

/** Downloads the records that the org's advanced criteria choose, and deletes those that they no longer choose. */
export class SyncGetAdvDownloadCriteria extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  /** The ids on earlier pages of the answer. The server leaves them out of later ones. */
  __processedIds: string[] = [];

  protected override async perform(): Promise<void> {
    await this._syncGetAdvDownloadCriteria({
      insertHandler: (requests) => this._commonSyncObjectRecords(requests, "insert"),
      deleteHandler: (ids) => Promise.all(ids.map((id) => deleteRecordById(this, id))),
    });
  }

  async _syncGetAdvDownloadCriteria(question: AdvancedQuestion): Promise<void> {
    const { lastSyncTime } = question;
    const work: unknown[] = [];
    let partial: ValueMapEntry[] = [];
    let values: string[] | undefined;
    for (let isLast = false; !isLast; ) {
      const since: ValueMapEntry[] = lastSyncTime ? [{ key: "LAST_SYNC_TIME", value: lastSyncTime }] : [];
      const reply = await askServer(this, {
        methodName: "DataSyncRequest",
        data: {
          eventType: "SYNC",
          eventName: "ADV_DOWNLOAD_CRITERIA",
          value: this._getClientId(),
          ...(values?.length ? { values } : {}),
          valueMap: [...since, ...partial],
        },
      });
      const result = serviceDataToObject(reply);
      work.push(this.__guard(() => this._handleInserts(result, question)));
      work.push(this.__guard(() => this._handleDeletes(result, question)));
      const key = "PARTIAL_EXECUTED_OBJECT";
      partial = [{ key, value: result[key] ?? null, values: [...this.__processedIds] }];
      values = reply?.values;
      isLast = !hasMore(result);
    }
    await Promise.all(work);
  }

  async _handleInserts(result: ServiceData, question: AdvancedQuestion): Promise<void> {
    const requests = Object.entries(result)
      .filter(([name]) => !OTHERS.includes(name))
      .map(([value, ids]) => ({ value, values: idsIn(ids) }))
      .filter(({ values }) => values.length > 0);
    this.__processedIds = [...new Set([...this.__processedIds, ...requests.flatMap(({ values }) => values)])];
    if (question.lastSyncTime) await this._handleInsertsIncremental(requests, question);
    else await question.insertHandler.call(this, requests);
  }

  async _handleInsertsIncremental(requests: ObjectRequest[], question: AdvancedQuestion): Promise<void> {
    if (requests.length === 0) return;
    const inserts: ObjectRequest[] = [];
    const updates: ObjectRequest[] = [];
    for (const { value, values } of requests) {
      const query = sql`SELECT Id FROM ${sqlName(value)} WHERE Id IN (${values})`;
      // if that can't be read, all count as updates: these also add missing records, while inserts wouldn't change old ones
      const known = new Set(await readIds(this, query, { canFail: true }).catch(() => values));
      const [old, fresh] = [values.filter((id) => known.has(id)), values.filter((id) => !known.has(id))];
      if (old.length > 0) updates.push({ value, values: old });
      if (fresh.length > 0) inserts.push({ value, values: fresh });
    }
    await Promise.all([question.insertHandler.call(this, inserts), question.updateHandler?.call(this, updates)]);
  }

  async _handleDeletes(result: ServiceData, { deleteHandler }: AdvancedQuestion): Promise<void> {
    const lists = partsOf(result["DELETE"]).flatMap(Object.values).map(idsIn);
    this.__processedIds = [...new Set([...this.__processedIds, ...lists.flat()])];
    await Promise.all(lists.filter((ids) => ids.length > 0).map((ids) => deleteHandler.call(this, ids)));
  }
}

/** An id may come in quotes. If several criteria choose records of the same object, the list contains lists. */
function idsIn(list: unknown): string[] {
  return Array.isArray(list) ? list.flat().map((id) => String(KLOR.toObject(id) ?? id)) : [];
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetAdvDownloadCriteria", SyncGetAdvDownloadCriteria);
