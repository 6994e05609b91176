import { KLOR, succeeds } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { announceChangedFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/announce-changed-files";
import { deleteFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { sqlName, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { deleteHere } from "../download/forget-records.ts";
import { emptyDeadReferences } from "./dead-references.ts";
import { UploadStep } from "./upload-step.ts";

type Waiting = Row<"ClientSuccSyncLog">;

/** The technician may have deleted a new one since the log was read. */
const FORGET_DELETED_FILES = `DELETE FROM ClientSyncLog
  WHERE record_type = 'attachment' AND operation = 'insert' AND Id NOT IN (SELECT Id FROM SFAttachments)`;

/** Takes up what the technician has done while a sync was running: it goes into the log that this one uploads. */
export class SuccessiveUpdates extends UploadStep {
  protected override async perform(): Promise<void> {
    await SyncData.logInterruptedWrites();
    // of all records: a save whose sync ended meanwhile has left its change in the log that is uploaded
    await this._initSQLServiceRequest({
      query: update("DpxWebServiceActionsLog", { sync_type: "" }, { sync_type: "successive" }),
    });
    const rows = await this._initSQLServiceRequest<Waiting>({ query: "SELECT * FROM ClientSuccSyncLog" });
    if (rows.length > 0) {
      await this.#askForUnheard();
      if (this._getState("FAILED")) return;
      await this.#replay(rows);
    }
    await this.#takeBackDeleted();
    const references = await this._updateUnsyncableRecords(SyncData.getOpenRecordRemoteIds());
    await this._doSyncConflictDeletes();
    await emptyDeadReferences(this, references);
  }

  /** Where the answer to a change got lost and the technician has gone on, only the server knows at what that begins. */
  async #askForUnheard(): Promise<void> {
    const unheard = await this._readIds(`SELECT Id FROM ClientSyncLog WHERE sent = 'true' AND operation = 'update'
      AND Id IN (SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update')`);
    await this._commonSyncObjectRecords(await this._byObject(unheard), "update.incremental");
  }

  async #replay(rows: Waiting[]): Promise<void> {
    const changes = rows.map((row) => SyncData.parseSyncRecord(row));
    const deletes = changes.filter(({ operation }) => operation === "delete");
    const inserts = changes.filter(({ Id, operation }) => operation === "insert" && isLocalId(Id));
    const updates = changes.filter((change) => !deletes.includes(change) && !inserts.includes(change));
    // what has been typed since goes on from there
    const continued = rows.flatMap(({ Id, new_values }) => {
      if (!new_values) return [];
      return `UPDATE ClientSuccSyncLog SET old_values = json_patch(old_values, ${sqlLiteral(new_values)})
        WHERE Id = ${sqlLiteral(Id)} AND old_values <> ''`;
    });
    const isWritten = await succeeds(
      SyncData.writeSyncRecords({
        insertRecords: inserts,
        updateRecords: updates,
        deleteRecords: deletes,
        isSuccessive: false,
        isReplay: true,
        alongside: () => [...rows.map(removalOf), ...continued],
      }),
    );
    // otherwise the changes stay where they are until the next sync
    if (isWritten) await this._initSQLServiceRequest({ query: FORGET_DELETED_FILES });
  }

  /**
   * Has new records deleted at the server that somebody has deleted in the very moment in which they were sent. Nobody could
   * know then that the server would have them, and its answer may have got lost.
   */
  async #takeBackDeleted(): Promise<void> {
    const isSent = "operation = 'insert' AND sent = 'true'";
    const sent = await this._readIds(`SELECT Id FROM ClientSyncLog WHERE ${isSent}`);
    for (const { value, values } of await this._byObject(sent.filter((id) => isLocalId(currentIdOf(id))))) {
      await this._initSQLServiceRequest({
        query: `UPDATE ClientSyncLog SET operation = 'delete', sent = ''
          WHERE ${isSent} AND Id IN (${sqlLiteral(values)}) AND Id NOT IN (SELECT Id FROM ${sqlName(value)})`,
      });
    }
  }

  /** The technician has given up new records that the server refuses, or files of records. */
  async _doSyncConflictDeletes(): Promise<void> {
    const conflicts = Object.values(await this._getSyncConflicts("insert"));
    const givenUp = conflicts.filter(({ override_flag }) => override_flag === "CLIENT_DELETE");
    const files = givenUp.filter(({ parent_id }) => parent_id);
    const records = givenUp.flatMap(({ Id, parent_id }) => (parent_id ? [] : Id));
    await deleteHere(this, records);
    if (files.length === 0) return;
    await deleteFiles(files.map(({ Id }) => Id));
    for (const recordId of new Set(files.map(({ parent_id }) => parent_id))) announceChangedFiles(recordId);
  }
}

/** Leaves a row that has changed since it was read. Letter case counts, which the column itself would ignore. */
function removalOf({ Id, operation, new_values }: Waiting): Sql {
  return `DELETE FROM ClientSuccSyncLog WHERE Id = ${sqlLiteral(Id)} AND operation = ${sqlLiteral(operation)}
    AND coalesce(new_values, '') COLLATE BINARY = ${sqlLiteral(new_values ?? "")}`;
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SuccessiveUpdates", SuccessiveUpdates);
