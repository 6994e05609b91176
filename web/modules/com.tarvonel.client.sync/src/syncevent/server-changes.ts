import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { comparable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/compare-rows";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { translate } from "../syncutils/translate.ts";
import type { Operation } from "./change-log.ts";
import type { SyncRecord } from "./described-records.ts";
import { type ObjectRequest, StepRecordDownloads } from "./record-downloads.ts";
import type { SyncEvent } from "./sync-event.ts";

type Log = "ClientSyncLog" | "ClientSuccSyncLog";

interface Edit {
  Id: string;
  log: Log;
  new_values: string;
  old: FieldValues;
  new: FieldValues;
  /** What the server has in edited fields, and the device has never held. */
  news: FieldValues;
}

/** A change that waits for upload begins at what the server has by now, also when the technician has gone on with it. */
export function beginEditAt(log: Log, Id: string, values: FieldValues): string {
  return `UPDATE ${log} SET old_values = json_patch(old_values, ${sqlLiteral(JSON.stringify(values))})
    WHERE Id = ${sqlLiteral(Id)} AND old_values <> ''`;
}

/** What the server has made of the technician's changes. */
export class StepServerChanges extends StepRecordDownloads {
  /**
   * Downloads the technician's own new records once more. Edits that were made meanwhile begin at what the server has put
   * in. In records that others may have met already, somebody may have changed it: then the technician has to decide.
   * Answers what the server has sent.
   */
  async _refreshRecordsFromServer(
    this: SyncEvent,
    requests: readonly ObjectRequest[],
    wereKnown: ReadonlySet<unknown> = new Set(),
  ): Promise<SyncRecord[]> {
    const received: SyncRecord[] = [];
    await this._commonSyncObjectRecords(requests, "update.incremental", async (records) => {
      received.push(...records);
      await this._findConflicts(records.filter(({ Id }) => wereKnown.has(Id)));
      await this.#rebaseEdits(records.filter(({ Id }) => !wereKnown.has(Id)));
    });
    return received;
  }

  /** Somebody else may have changed the very fields that wait for upload: then the technician has to decide. */
  async _findConflicts(this: SyncEvent, records: SyncRecord[]): Promise<void> {
    const disputed = (await this.#editsOf(records)).filter(({ news }) => Object.keys(news).length > 0);
    if (disputed.length === 0) return;
    await this._insertUpdateSyncConflict({
      Id: [...new Set(disputed.map(({ Id }) => Id))],
      operation: "update",
      error_type: "conflict",
      error_message: translate("TODO", "Somebody has changed this record"),
    });
  }

  /** Keeps what the server has refused, by its reasons. Answers whether it has refused anything. */
  async _handleServerErrors(errors: unknown, operation: Operation, isConflict = false): Promise<boolean> {
    if (!errors || typeof errors !== "object" || Array.isArray(errors)) return false;
    const reasons = Object.entries(errors);
    for (const [error_message, ids] of reasons) {
      const error_type = isConflict ? "conflict" : "error";
      await this._insertUpdateSyncConflict({ Id: idsIn(ids), operation, error_type, error_message });
    }
    return reasons.length > 0;
  }

  async #rebaseEdits(this: SyncEvent, records: SyncRecord[]): Promise<void> {
    const byId = new Map(records.map((record) => [record["Id"], record]));
    const queryArray = (await this.#editsOf(records)).map(({ log, Id, old }) => {
      const fields = Object.entries(byId.get(Id)!).filter(([field]) => field in old);
      return beginEditAt(log, Id, Object.fromEntries(fields.map(([field, value]) => [field, value ?? ""])));
    });
    if (queryArray.length > 0) await this._initSQLServiceRequest({ queryArray });
  }

  /** Changes of single fields that wait for upload, except where the technician has to decide anyway. */
  async #editsOf(this: SyncEvent, records: readonly SyncRecord[]): Promise<Edit[]> {
    const where = `new_values <> '' AND Id IN (${sqlLiteral(records.map(({ Id }) => String(Id)))})
      AND Id NOT IN (SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict')`;
    const columns = "Id, old_values, new_values";
    const rows = await this._initSQLServiceRequest<Row<"ClientSyncLog"> & { log: Log }>({
      query: `SELECT ${columns}, 'ClientSyncLog' AS log FROM ClientSyncLog WHERE ${where}
        UNION ALL SELECT ${columns}, 'ClientSuccSyncLog' FROM ClientSuccSyncLog WHERE ${where}`,
    });
    const edits = rows.map((row) => {
      const { oldValues, newValues } = SyncData.parseSyncRecord(row);
      return { Id: row.Id, log: row.log, new_values: row.new_values, old: oldValues ?? {}, new: newValues ?? {} };
    });
    const byId = new Map(records.map((record) => [record["Id"], record]));
    return edits.map((edit) => {
      const versions = edits.filter(({ Id }) => Id === edit.Id).flatMap((other) => [other.old, other.new]);
      return { ...edit, news: newsIn(byId.get(edit.Id)!, edit, versions) };
    });
  }
}

/** Values of edited fields that the device has never held. Nothing is said where it isn't known what stood there before. */
function newsIn(record: SyncRecord, edit: Pick<Edit, "old" | "new">, versions: FieldValues[]): FieldValues {
  const fields = Object.keys(edit.new).filter((field) => field !== "Id" && field in edit.old && field in record);
  const unknown = fields.filter(
    (field) => !versions.some((known) => field in known && isSame(known[field], record[field])),
  );
  return Object.fromEntries(unknown.map((field) => [field, record[field]]));
}

function isSame(one: unknown, other: unknown): boolean {
  return String(comparable(one)) === String(comparable(other));
}

/** A list, or an object that has the ids as its values or, where these are empty, as its names. */
function idsIn(ids: unknown): string[] {
  if (Array.isArray(ids)) return ids.map(String);
  if (!ids || typeof ids !== "object") return ids ? [String(ids)] : [];
  return Object.entries(ids).map(([name, value]) => String(value || name));
}
