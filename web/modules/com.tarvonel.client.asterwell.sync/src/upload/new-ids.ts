/** Replaces the device's ids of new records with the org's ids, wherever the device refers to them. */

import { packageName } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import {
  baseIn,
  editsIn,
  logged,
  readEntries,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { ATTRIBUTE_OBJECTS, type StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  IS_ABOUT_RECORD,
  renamingDrafts,
  renamingInDrafts,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/renamed-drafts";
import {
  deleteFrom,
  replaceIds,
  selectFrom,
  update,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { type Copy, editsToCarryOver } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/edits";
import { dataObjects, type SyncRun } from "../sync-run.ts";
import { notingLoss } from "./conflicts.ts";
import { readSent } from "./sent-values.ts";

export interface TakenRecord {
  localId: string;
  serverId: string;
  /** When the record was last changed before it was sent. */
  changedAt: string;
  /** The sent values, by field. */
  values: Record<string, string>;
  /**
   * Fields that the technician has filled but the org doesn't accept with a new record at present, each with its earlier value.
   */
  left?: FieldValues;
  /** The message to the technician if some of these values are lost. */
  loss?: string;
}

export function replacingStatements(sync: SyncRun, objectName: string, taken: readonly TakenRecord[]): Sql[] {
  if (taken.length === 0) return [];
  const localIds = taken.map(({ localId }) => localId);
  const whole = taken.map(({ localId, changedAt, left }) => sql`(${[localId, left ? "" : changedAt]})`);
  return [
    // a record that was refused may still have reached the org earlier, in a request whose answer was lost: then the org has an
    // older version, and the entry stays
    sql`DELETE FROM ClientSyncLog WHERE Id IN (${localIds}) AND (Fields = '{}'
      OR (Id, LastModifiedDate) IN (VALUES ${whole}) AND Id NOT IN (SELECT Id FROM ClientSyncConflict))`,
    ...taken.flatMap(({ localId: Id, changedAt: LastModifiedDate, left }) =>
      left ? update<string>("ClientSyncLog", logged(left), { Id, LastModifiedDate }) : [],
    ),
    // later changes are now updates of the org's record
    ...["ClientSyncLog", "ClientSyncLogTransient"].map((log) =>
      replaceIds(log, "Id", taken, sql`Operation = 'update'`),
    ),
    deleteFrom("ClientSyncConflict", { Id: localIds }),
    ...taken.flatMap(({ serverId, loss }) => (loss ? notingLoss(serverId, objectName, loss) : [])),
    deleteFrom("SyncDependentLog", { local_id: localIds }),
    ...placesOfIds(sync, objectName).map(([table, column]) => replaceIds(table, column, taken)),
  ];
}

/**
 * A record that counted as refused may still have reached the org, and have been downloaded since. The device then has it
 * twice. Merges the two, with the technician's changes to both. Called before ids are replaced.
 */
export async function joiningStatements(objectName: string, taken: readonly TakenRecord[]): Promise<Sql[]> {
  const Id = taken.flatMap(({ localId, serverId }) => [localId, serverId]);
  const rows = await execQuery<StoredRecord>({ query: selectFrom<string>(objectName, { Id }) });
  const here = new Map(rows.map((row) => [row.Id, row]));
  const twice = taken.filter(({ serverId }) => here.has(serverId));
  if (twice.length === 0) return [];
  const entries = new Map((await readEntries(Id)).map((entry) => [entry.Id, entry]));
  const sent = await readSent();
  const copyOf = (id: string): Copy => {
    const { Fields = "{}", LastModifiedDate: changedAt = "" } = entries.get(id) ?? {};
    return { ...editsIn(baseIn({ Fields }) ?? {}, here.get(id) ?? {}), changedAt, sent: sent.get(id) };
  };
  return twice.flatMap(({ localId, serverId }) => {
    const [first, second] = [copyOf(localId), copyOf(serverId)];
    const { base, mine } = editsToCarryOver(first, second);
    return [
      ...(Object.keys(mine).length > 0 ? [update<string>(objectName, mine as Values, { Id: serverId })] : []),
      deleteFrom<string>(objectName, { Id: localId }),
      update<string>("ClientSyncLog", logged({ ...base, ...second.base }), { Id: localId }),
    ];
  });
}

/** Drafts of new records get the new ids, too, since nothing remembers the old ones after the next start. */
export async function draftStatements(taken: readonly TakenRecord[]): Promise<Sql[]> {
  const drafts = await execQuery<{ Key: string }>({
    query: sql`SELECT Key FROM ClientCache WHERE ${IS_ABOUT_RECORD}`,
  });
  const keys = drafts.map(({ Key }) => Key);
  return keys.length > 0 ? [...taken.map(renamingInDrafts), ...renamingDrafts(taken, keys)] : [];
}

function placesOfIds(sync: SyncRun, objectName: string): [table: string, column: string][] {
  const references = dataObjects().flatMap((table) =>
    sync
      .describe(table)
      .fields.filter(({ type, referenceTo }) => type === "reference" && referenceTo?.includes(objectName))
      .map(({ name }): [string, string] => [table, name]),
  );
  const attributes = ATTRIBUTE_OBJECTS.map((table): [string, string] => [
    packageName(table),
    packageName("SM_Installed_Product_Id__c"),
  ]);
  return [
    [objectName, "Id"],
    ...references,
    ...attributes,
    ["SFRecordName", "Id"],
    ["RecordName", "Id"],
    ["SyncDependentLog", "parent_record_id"],
  ];
}
