import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { Change } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { SQLSchema } from "../sqlschema.ts";
import type { Operation } from "./change-log.ts";
import { type DownloadAction, type ObjectRequest, StepRecordDownloads } from "./record-downloads.ts";
import type { SyncEvent } from "./sync-event.ts";

type Updated = Parameters<Parameters<typeof Data.getUpdatedValues>[2]>[0];

/** What the server has made of the technician's changes. */
export class StepServerChanges extends StepRecordDownloads {
  /**
   * Downloads records once more, and writes down what that has changed. An edit that the technician made meanwhile then
   * applies on top of the server's values.
   */
  async _refreshRecordsFromServer(
    this: SyncEvent,
    requests: readonly ObjectRequest[],
    action: DownloadAction = "update.incremental",
  ): Promise<void> {
    const objectNames = new Map(requests.flatMap(({ value, values }) => values.map((id) => [id, value] as const)));
    const ids = [...objectNames.keys()];
    if (ids.length === 0) return;
    const download = (done: (ids: string[]) => void) =>
      void this._commonSyncObjectRecords(requests, action).then(done, () => done([]));
    const updated = await new Promise<Updated>((resolve) => void Data.getUpdatedValues(ids, download, resolve));
    const changes: Change[] = Object.entries(updated)
      .filter(([, { isUpdated }]) => isUpdated)
      .map(([Id, { oldValues, newValues }]) => ({ Id, objectName: objectNames.get(Id), oldValues, newValues }));
    await this.#rebaseEdits(changes);
    await SyncData.writeSyncRecords({ updateRecords: changes, isSuccessive: true, isServerUpdates: true });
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

  /** Lets the edits that the technician has made during the sync begin at what the server has now. */
  async #rebaseEdits(changes: Change[]): Promise<void> {
    const table = "ClientSuccSyncLog";
    const brought = new Map(changes.map((change) => [change.Id, change]));
    const rows = await this._initSQLServiceRequest<Row<typeof table>>({
      query: `SELECT * FROM ${table} WHERE change_type = 'client' AND operation = 'update' AND new_values <> ''
        AND Id IN (${sqlLiteral([...brought.keys()])})`,
    });
    const queryArray = rows.map((row) => {
      const { Id, change_type, new_values } = row;
      const merged = mergedValues(SyncData.parseSyncRecord(row), brought.get(Id)!);
      const values = { old_values: JSON.stringify(merged.oldValues), new_values: JSON.stringify(merged.newValues) };
      // not when the technician has gone on meanwhile
      return SQLSchema.getUpdateQuery(table, values, { Id, change_type, new_values });
    });
    if (queryArray.length > 0) await this._initSQLServiceRequest({ queryArray });
  }
}

/** What the technician has changed counts, on top of what the server has now. */
function mergedValues(edit: Change, server: Change): Pick<Change, "oldValues" | "newValues"> {
  const serverValues = { ...server.newValues };
  const oldValues = { ...server.oldValues, ...edit.oldValues };
  for (const field of Object.keys(edit.newValues ?? {})) {
    if (field !== "Id" && field in serverValues) oldValues[field] = serverValues[field];
  }
  return { oldValues, newValues: { ...serverValues, ...edit.newValues } };
}

/** A list, or an object that has the ids as its values or, where these are empty, as its names. */
function idsIn(ids: unknown): string[] {
  if (Array.isArray(ids)) return ids.map(String);
  if (!ids || typeof ids !== "object") return ids ? [String(ids)] : [];
  return Object.entries(ids).map(([name, value]) => String(value || name));
}
