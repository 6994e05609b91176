import { KLOR, succeeds } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { announceChangedFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/announce-changed-files";
import { deleteFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { standingOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { readConflicts } from "../sync-step/change-log.ts";
import { groupByObject, readIds } from "../sync-step/described-records.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { emptyDeadReferences } from "./dead-references.ts";
import { deleteHere } from "./delete-here.ts";
import { finishRenaming } from "./interrupted-renaming.ts";
import { UploadStep } from "./upload-step.ts";

type Waiting = Row<"ClientSuccSyncLog">;

/** Removes new files from the log that the technician has deleted since it was read. */
const FORGET_DELETED_FILES = sql`DELETE FROM ClientSyncLog
  WHERE record_type = 'attachment' AND operation = 'insert' AND Id NOT IN (SELECT Id FROM SFAttachments)`;

/** Moves what was saved while a sync was running into the log that this sync uploads. */
export class SuccessiveUpdates extends UploadStep {
  protected override async perform(): Promise<void> {
    await finishRenaming(this);
    await SyncData.logInterruptedWrites();
    // for all records: if the last sync ended during a save, the change is already in the log, but its web service calls are
    // still marked as "successive"
    await trySql(this, {
      query: update("DpxWebServiceActionsLog", { sync_type: "" }, { sync_type: "successive" }),
    });
    await this.#askForUnheard();
    if (this._getState("FAILED")) return;
    const insisted = await this.#insistedOn();
    const saved = await runSql<Waiting>(this, sql`SELECT * FROM ClientSuccSyncLog`);
    const rows = saved.filter(({ Id }) => !insisted.includes(Id));
    if (rows.length > 0) await this.#replay(rows);
    await this.#takeBackDeleted();
    const references = await this._updateUnsyncableRecords(SyncData.getOpenRecordRemoteIds());
    await this._doSyncConflictDeletes();
    await emptyDeadReferences(this, references);
  }

  /**
   * The records that go up once more with the technician's last word. What was typed since has to wait until the server has
   * taken them: it would replace others' values without a question.
   */
  async #insistedOn(): Promise<string[]> {
    const turns = this._getState("TURNS") ?? {};
    if (!Object.values(turns).includes("insisting")) return [];
    const rows = Object.values(await readConflicts(this, "update"));
    return rows.filter((row) => standingOf(row) === "insisted" && turns[row.Id] === "insisting").map(({ Id }) => Id);
  }

  /**
   * If the answer to a change got lost, and the technician has changed the record again, only the server knows from which
   * values the second change starts. This adds others' counts and answers to what waits, so it has to come first.
   */
  async #askForUnheard(): Promise<void> {
    const unheard = await readIds(
      this,
      sql`SELECT Id FROM ClientSyncLog WHERE sent = 'true' AND operation = 'update'
      AND Id IN (SELECT Id FROM ClientSuccSyncLog WHERE operation = 'update')`,
    );
    await this._commonSyncObjectRecords(await groupByObject(this, unheard), "update.incremental");
  }

  async #replay(rows: Waiting[]): Promise<void> {
    const changes = rows.map((row) => SyncData.parseSyncRecord(row));
    const deletes = changes.filter(({ operation }) => operation === "delete");
    const inserts = changes.filter(({ Id, operation }) => operation === "insert" && isLocalId(Id));
    const updates = changes.filter((change) => !deletes.includes(change) && !inserts.includes(change));
    // later edits continue from these values
    const continued = rows.flatMap(({ Id, new_values }) => {
      if (!new_values) return [];
      return sql`UPDATE ClientSuccSyncLog SET old_values = json_patch(old_values, ${new_values})
        WHERE Id = ${Id} AND old_values <> ''`;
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
    if (isWritten) await trySql(this, { query: FORGET_DELETED_FILES });
  }

  /**
   * Has the server delete new records that the technician deleted just as they were being sent. The device couldn't know then
   * that the server would get them, and the answer may have got lost.
   */
  async #takeBackDeleted(): Promise<void> {
    const isSent = sql`operation = 'insert' AND sent = 'true'`;
    const sent = await readIds(this, sql`SELECT Id FROM ClientSyncLog WHERE ${isSent}`);
    for (const { value, values } of await groupByObject(
      this,
      sent.filter((id) => isLocalId(currentIdOf(id))),
    )) {
      await trySql(this, {
        query: sql`UPDATE ClientSyncLog SET operation = 'delete', sent = ''
          WHERE ${isSent} AND Id IN (${values}) AND Id NOT IN (SELECT Id FROM ${sqlName(value)})`,
      });
    }
  }

  /** Deletes new records that the server refuses, and files, if the technician has given them up. */
  async _doSyncConflictDeletes(): Promise<void> {
    const conflicts = Object.values(await readConflicts(this, "insert"));
    const givenUp = conflicts.filter((row) => standingOf(row) === "deleted");
    const files = givenUp.filter(({ parent_id }) => parent_id);
    const records = givenUp.flatMap(({ Id, parent_id }) => (parent_id ? [] : Id));
    await deleteHere(this, records);
    if (files.length === 0) return;
    await deleteFiles(files.map(({ Id }) => Id));
    for (const recordId of new Set(files.map(({ parent_id }) => parent_id))) announceChangedFiles(recordId);
  }
}

/**
 * Removes a row, unless it has changed since it was read. The comparison respects letter case, which the column itself
 * ignores.
 */
function removalOf({ Id, operation, new_values }: Waiting): Sql {
  return sql`DELETE FROM ClientSuccSyncLog WHERE Id = ${Id} AND operation = ${operation}
    AND coalesce(new_values, '') COLLATE BINARY = ${new_values ?? ""}`;
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SuccessiveUpdates", SuccessiveUpdates);
