/*
 * Reads the conflicts that syncs have left behind and stores what the technician decides about
 * them. `GetSyncConflicts` joins each conflict with its logged change, its disputed fields and the
 * device's record. The page sends these back with a decision, and `UpdateSyncConflicts` uses them
 * to recognise the conflict that was shown.
 */
import { KLOR } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readOrRetry, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isCached } from "../edits/own-cache.ts";
import { SavingOperation } from "../explorer-operation.ts";
import { readRows } from "../read-rows.ts";
import type { SyncConflict } from "../requests.ts";

/** Lists the changes that the org has refused or that collide with somebody else's, with the device's records. */
export class GetSyncConflicts extends Operation<"ASTERWELL.GET_SYNC_CONFLICTS"> {
  protected override async perform(): Promise<SyncConflict[]> {
    // A change may wait in either log, so both are read as one table.
    const changes = ["ClientSyncLog", "ClientSyncLogTransient"].map(
      (log) => sql`SELECT Id, Operation, LastModifiedDate, Pending FROM ${sqlName(log)}`,
    );
    // Left joins, so a conflict stays in the list even if no change is logged for it or no
    // disputed fields are kept.
    const conflicts = await readOrRetry<Omit<SyncConflict, "record" | "disputed"> & { fields: string | null }>({
      query: sql`SELECT conflict.*, Operation, LastModifiedDate, Pending, Value AS fields FROM ClientSyncConflict AS conflict
        LEFT JOIN (${joined(changes, " UNION ALL ")}) AS change ON change.Id = conflict.Id
        LEFT JOIN ClientCache ON Type = 'conflict' AND Key = 'Disputed.' || conflict.Id ORDER BY conflict.rowid`,
    });
    // One query for each object rather than for each conflict: five conflicts about two objects
    // take two reads.
    const objects = [...new Set(conflicts.map(({ ObjectName }) => ObjectName))];
    const records = await Promise.all(
      objects.map((objectName) => {
        const Id = conflicts.filter(({ ObjectName }) => ObjectName === objectName).map((conflict) => conflict.Id);
        return readRows(selectFrom<string>(objectName, { Id }));
      }),
    );
    const byId = new Map(records.flat().map((record) => [record.Id, record]));
    return conflicts.map(({ fields, ...conflict }) => {
      // `record` is undefined if the device has no such row. `disputed` is set only when fields
      // were kept.
      return { ...conflict, record: byId.get(conflict.Id), ...(fields && { disputed: JSON.parse(fields) }) };
    });
  }

  protected override recover(): SyncConflict[] {
    return [];
  }
}

type Update = "ASTERWELL.UPDATE_SYNC_CONFLICTS";

/**
 * Stores the technician's decisions, which the next sync carries out. A sync may have replaced a conflict since it was shown: by
 * one of another type, or by one with a later change of somebody else or about other fields. That one still has to be decided.
 */
export class UpdateSyncConflicts extends SavingOperation<Update> {
  protected override async perform({ records }: Ask<Update>): Promise<boolean> {
    if (records.length > 0)
      await runAsOne(
        records.map(({ Id, Type, CreatedDate, disputed, Action, Message }) => {
          // The conditions that a stored conflict must still meet. The date counts only for the
          // type "conflict"; for others the id and the type are enough.
          const shown = { Id, ...(Type && { Type }), ...(Type === "conflict" && CreatedDate && { CreatedDate }) };
          // Compared as text, so the same fields in another order would count as different.
          const isAsked = disputed ? [isCached(`Disputed.${Id}`, JSON.stringify(disputed))] : [];
          // What the page leaves undefined keeps its stored value. The `Id` is set to itself, so
          // there is something to set even then.
          const set = { Id, ...(Action !== undefined && { Action }), ...(Message !== undefined && { Message }) };
          return update<string>("ClientSyncConflict", set, shown, ...isAsked);
        }),
      );
    const query = sql`SELECT Id, Action FROM ClientSyncConflict`;
    const stored = await readOrRetry<Pick<SyncConflict, "Id" | "Action">>({ query });
    // True only if every stored conflict was shown and has the action that was sent. If A was
    // decided and a sync has added B meanwhile, the answer is false; with no conflicts left it is
    // true.
    return stored.every(({ Id, Action }) => records.some((shown) => shown.Id === Id && shown.Action === Action));
  }
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("GetSyncConflicts", GetSyncConflicts);
operations.Class("UpdateSyncConflicts", UpdateSyncConflicts);
