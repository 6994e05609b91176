import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { Change } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { Operation } from "./change-log.ts";
import { type DownloadAction, type ObjectRequest, StepRecordDownloads } from "./record-downloads.ts";
import type { SyncEvent } from "./sync-event.ts";

type FieldValues = Record<string, unknown>;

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
    await this._track(
      (async () => {
        const download = (done: (ids: string[]) => void) =>
          void this._commonSyncObjectRecords(requests, action).then(done, () => done([]));
        const updated = await new Promise<Record<string, { oldValues?: FieldValues; newValues?: FieldValues }>>(
          (resolve) => void Data.getUpdatedValues(ids, download, resolve),
        );
        const edits = await this.#editsDuringSync(Object.keys(updated));
        const serverChanges: Change[] = [];
        const clientChanges: Change[] = [];
        for (const [Id, { oldValues, newValues }] of Object.entries(updated)) {
          const change = { Id, objectName: objectNames.get(Id), oldValues, newValues };
          serverChanges.push(change);
          const edit = edits.get(Id);
          if (edit) clientChanges.push({ ...edit, objectName: change.objectName, ...mergedValues(edit, change) });
        }
        await Promise.all([
          SyncData.writeSyncRecords({ updateRecords: clientChanges, isSuccessive: true, isReplay: true }),
          SyncData.writeSyncRecords({ updateRecords: serverChanges, isSuccessive: true, isServerUpdates: true }),
        ]);
      })(),
    );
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

  /** The technician's own, by record. */
  async #editsDuringSync(ids: string[]): Promise<Map<string, Change>> {
    const query = `SELECT * FROM ClientSuccSyncLog WHERE change_type = 'client' AND Id IN (${sqlLiteral(ids)})`;
    const rows = ids.length > 0 ? await this._initSQLServiceRequest<Row<"ClientSuccSyncLog">>({ query }) : [];
    return new Map(rows.reverse().map((row) => [row.Id, SyncData.parseSyncRecord(row)]));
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
