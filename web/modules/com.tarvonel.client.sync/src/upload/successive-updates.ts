import { KLOR, withFallback } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { type LoggedChange, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { type FieldValues, isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { settle } from "./forget-records.ts";
import { SyncDataEvent } from "./sync-data-event.ts";

type Waiting = Row<"ClientSuccSyncLog">;

/**
 * Takes up what the technician has done while a sync was running: it goes over what that sync has brought, and into the log
 * that this one uploads.
 */
export class SuccessiveUpdates extends SyncDataEvent {
  protected override async perform(): Promise<void> {
    await SyncData.logInterruptedWrites();
    const rows = await this._initSQLServiceRequest<Waiting>({ query: "SELECT * FROM ClientSuccSyncLog" });
    if (rows.length > 0) await this.#replay(rows);
    await this._updateUnsyncableRecords(SyncData.getOpenRecordRemoteIds(), await this._referencesInRecords());
    await this._doSyncConflictDeletes();
  }

  async #replay(rows: Waiting[]): Promise<void> {
    const changes = rows.map((row) => withServerIds(SyncData.parseSyncRecord(row)));
    const server = new Map(changes.filter(isFromServer).map((change) => [change.Id, change]));
    const client = new Map(changes.filter((change) => !isFromServer(change)).map((change) => [change.Id, change]));
    for (const change of client.values()) {
      change.objectName ||= (await this._describeObjectByKeyPrefix(change.Id.slice(0, 3)))?.name;
      if (change.newValues && change.objectName) {
        await this._updateRecord(change.objectName, { ...change.newValues, Id: change.Id }, change.Id);
      }
      const brought = server.get(change.Id);
      if (brought) this.__validateServerChanges(brought, change);
    }
    await this.#releaseWebServiceActions(rows, changes);

    const wanted = [...client.values()].filter(hasContent);
    const deletes = wanted.filter(({ operation }) => operation === "delete");
    const inserts = wanted.filter(({ Id, operation }) => operation === "insert" && isLocalId(Id));
    const updates = wanted.filter((change) => !deletes.includes(change) && !inserts.includes(change));
    const isWritten = await withFallback(
      SyncData.writeSyncRecords({
        insertRecords: inserts,
        updateRecords: updates,
        deleteRecords: deletes,
        isSuccessive: false,
        isReplay: true,
      }).then(() => true),
      () => false,
    );
    if (!isWritten) return; // the changes stay where they are until the next sync

    await this._initSQLServiceRequest({ queryArray: rows.map(removalOf) });
    for (const { Id } of deletes) await this._deleteRecordById(Id); // the last sync may have brought it back
  }

  /** Leaves of the technician's change what the server doesn't have yet. */
  __validateServerChanges({ newValues: brought }: LoggedChange, change: LoggedChange): void {
    for (const [field, value] of Object.entries(change.newValues ?? {})) {
      const isKnown = field !== "Id" && brought && Object.hasOwn(brought, field) && brought[field] === value;
      if (!isKnown) continue;
      delete change.newValues![field];
      delete change.oldValues?.[field];
    }
  }

  /** The technician has given up new records that the server refuses. */
  async _doSyncConflictDeletes(): Promise<void> {
    const conflicts = Object.values(await this._getSyncConflicts("insert"));
    const ids = conflicts.filter(({ override_flag }) => override_flag === "CLIENT_DELETE").map(({ Id }) => Id);
    if (ids.length === 0) return;
    for (const id of ids) await this._deleteRecordById(id);
    await settle(this, ids, true);
    await this._deleteRecentItems(ids);
    await this._deleteWebserviceActionsLog(ids);
  }

  async #releaseWebServiceActions(rows: Waiting[], changes: LoggedChange[]): Promise<void> {
    const ids = [
      ...rows.flatMap((row) => [row.Id, row.parent_id]),
      ...changes.flatMap(({ Id, parentId }) => [Id, parentId]),
    ];
    const records = sqlLiteral([...new Set(ids.filter(Boolean))]);
    await this._initSQLServiceRequest({
      query: `UPDATE DpxWebServiceActionsLog SET sync_type = '' WHERE Id IN (${records})`,
    });
  }
}

function isFromServer({ changeType }: LoggedChange): boolean {
  return changeType === "server";
}

function withServerIds(change: LoggedChange): LoggedChange {
  const renamed = (values?: FieldValues | null) =>
    values &&
    Object.fromEntries(
      Object.entries(values).map(([field, value]) => [field, typeof value === "string" ? currentIdOf(value) : value]),
    );
  const { Id, parentId, oldValues, newValues } = change;
  return {
    ...change,
    Id: currentIdOf(Id),
    parentId: parentId && currentIdOf(parentId),
    oldValues: renamed(oldValues),
    newValues: renamed(newValues),
  };
}

/** An update of which the server has everything is none. */
function hasContent({ operation, newValues }: LoggedChange): boolean {
  return operation !== "update" || !newValues || Object.keys(newValues).some((field) => field !== "Id");
}

/** Leaves a row that has changed since it was read. Letter case counts, which the column itself would ignore. */
function removalOf({ Id, change_type, operation, new_values }: Waiting): string {
  return `DELETE FROM ClientSuccSyncLog WHERE Id = ${sqlLiteral(Id)} AND change_type = ${sqlLiteral(change_type)}
    AND operation = ${sqlLiteral(operation)} AND coalesce(new_values, '') COLLATE BINARY = ${sqlLiteral(new_values ?? "")}`;
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SuccessiveUpdates", SuccessiveUpdates);
