/** Replaces the ids that new records had on the device with those that the server has given them. */

import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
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
import { statementsForNew } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change-log";
import { editIn, editsToCarryOver } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/edits";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { type NamedRecord, type Read, readReferences, replacingReferences } from "./local-references.ts";

export interface InsertedRecord {
  object: string;
  localId: string;
  serverId: string;
}

/** How to replace the ids of new records wherever the device has them. */
export interface Renaming {
  /** To be run as one transaction. If it fails, the next sync or start does it: see interrupted-renaming.ts. */
  statements: Sql[];
  /** The records that are still on the device. */
  remaining: InsertedRecord[];
  /** Whether edits have been logged, because some records were on the device twice. */
  isJoining: boolean;
}

interface Device {
  /** The device's own ids that occur in logged values and in unsaved input. */
  mentioned: ReadonlySet<string>;
  /** The columns for ids that exist on this device: an org may have no checklists, or hide which records they are about. */
  places: readonly { name: string; field: string }[];
  /** The cache keys of unsaved input. */
  drafts: readonly string[];
  references: readonly NamedRecord[];
}

const LOGGED_VALUES = sql`coalesce(old_values, '') || coalesce(new_values, '')`;

export async function planRenaming(inserted: readonly InsertedRecord[], read: Read): Promise<Renaming> {
  const here = await readIdsHere(inserted, read);
  // a save may already have stored the record under its new id
  const isHere = ({ localId, serverId }: InsertedRecord) => here.has(localId) || here.has(serverId);
  const [remaining, deleted] = [inserted.filter(isHere), inserted.filter((record) => !isHere(record))];
  const twice = inserted.filter(({ localId, serverId }) => here.has(localId) && here.has(serverId));
  const joining = await joiningStatements(twice, read);
  const renaming = renamingStatements(remaining, deleted, await lookAtDevice(read));
  return { statements: [...joining, ...renaming], remaining, isJoining: joining.length > 0 };
}

async function readIdsHere(inserted: readonly InsertedRecord[], read: Read): Promise<Set<string>> {
  const here = new Set<string>();
  for (const [object, own] of groupsOf(inserted, (record) => record.object)) {
    const Id = own.flatMap(({ localId, serverId }) => [localId, serverId]);
    const query = sql`SELECT Id FROM ${sqlName(object)} WHERE Id IN (${Id})`;
    const rows = await read<{ Id: string }>(query);
    for (const row of rows) here.add(row.Id);
  }
  return here;
}

async function lookAtDevice(read: Read): Promise<Device> {
  const wanted = placesOfIds().map((place) => sql`(${place})`);
  const places = await read<Device["places"][number]>(sql`SELECT column1 AS name, column2 AS field
    FROM (VALUES ${wanted}) WHERE field IN (SELECT name FROM pragma_table_info(column1))`);
  const rows = await read<{ text: string }>(
    sql`SELECT ${LOGGED_VALUES} AS text FROM ${BOTH_LOGS} WHERE text LIKE '%local_%'`,
  );
  const query = sql`SELECT key, value AS text FROM ClientCache WHERE ${IS_ABOUT_RECORD}`;
  const drafts = await read<{ key: string; text: string }>(query);
  return {
    drafts: drafts.map(({ key }) => key),
    mentioned: new Set([...rows, ...drafts].flatMap(({ text }) => text.match(/[^"]*local_[^"]*/g) ?? [])),
    places,
    references: await readReferences(read),
  };
}

/**
 * Joins records that are on the device twice, because the answer to their upload got lost and the server's copy has been
 * downloaded since. Edits of the first copy continue in the second, after those of the second, which may already be on their
 * way. Has to run before the ids are replaced.
 */
async function joiningStatements(twice: readonly InsertedRecord[], read: Read): Promise<Sql[]> {
  if (twice.length === 0) return [];
  const Id = twice.flatMap(({ localId, serverId }) => [localId, serverId]);
  const rows = await read<Row<"ClientSyncLog">>(selectFrom("ClientSyncLog", { Id }));
  const logged = new Map(rows.map((row) => [row.Id, SyncData.parseSyncRecord(row)]));
  return twice.flatMap(({ object, localId, serverId: Id }) => {
    const first = logged.get(localId);
    const { base, mine } = editsToCarryOver(editIn(first), editIn(logged.get(Id)));
    const joined = [deleteFrom("ClientSyncLog", { Id: localId }), deleteFrom<string>(object, { Id: localId })];
    if (Object.keys(mine).length === 0) return joined;
    const change = { ...first, Id, objectName: object, oldValues: { ...base, Id }, newValues: { ...mine, Id } };
    return [
      ...joined,
      update<string>(object, mine as Record<string, SqlValue>, { Id }),
      ...statementsForNew({ updateRecords: [change], isSuccessive: true, isReplay: true }),
    ];
  });
}

const BATCH = 200;

function renamingStatements(
  remaining: readonly InsertedRecord[],
  deleted: readonly InsertedRecord[],
  { mentioned, places, drafts, references }: Device,
): Sql[] {
  const inserted = [...remaining, ...deleted];
  const ids = Object.fromEntries(inserted.map(({ localId, serverId }) => [localId, serverId]));
  const named = inserted.filter(({ localId }) => mentioned.has(localId));
  return [
    ...named.map(continuingFromSent),
    // values that are left in a new record's log entry were changed after it was sent, and go up as a change
    ...batchesOf(remaining, BATCH).map((batch) =>
      replaceIds(
        "ClientSyncLog",
        "Id",
        batch,
        sql`operation = 'update', sent = ''`,
        sql`coalesce(new_values, '') <> ''`,
      ),
    ),
    // what the technician has deleted while it was on its way goes up as a deletion
    ...batchesOf(deleted, BATCH).map((batch) =>
      replaceIds("ClientSyncLog", "Id", batch, sql`operation = 'delete', sent = ''`),
    ),
    ...batchesOf(inserted, BATCH).flatMap((batch) => {
      const Id = batch.map(({ localId }) => localId);
      return [
        deleteFrom("ClientSyncLog", { Id, operation: "insert" }),
        ...places.map(({ name, field }) => replaceIds(name, field, batch)),
      ];
    }),
    ...[...groupsOf(remaining, ({ object }) => object)].flatMap(([object, own]) =>
      batchesOf(own, BATCH).map((batch) => replaceIds(object, "Id", batch)),
    ),
    ...replacingReferences(references, ids),
    ...named.flatMap(renamingInValues),
    ...named.map(renamingInDrafts),
    ...renamingDrafts(inserted, drafts),
  ];
}

/** Makes what was typed while a new record was on its way continue from the values that were sent. */
function continuingFromSent({ localId, serverId }: InsertedRecord): Sql {
  const sent = sql`SELECT old_values FROM ClientSyncLog WHERE Id = ${localId} AND operation = 'insert'
    AND old_values <> '' AND coalesce(new_values, '') = ''`;
  return sql`UPDATE ClientSuccSyncLog SET old_values = json_patch(old_values, (${sent}))
    WHERE Id IN (${[localId, serverId]}) AND old_values <> '' AND EXISTS (${sent})`;
}

/** The columns that hold ids of any object, beside the records' own. */
function placesOfIds(): [table: string, column: string][] {
  return [
    ["ClientSyncLog", "parent_id"],
    ["ClientSuccSyncLog", "Id"],
    ["ClientSuccSyncLog", "parent_id"],
    ["ClientWriteIntent", "Id"],
    ["ClientWriteIntent", "parent_id"],
    ["SyncDependentLog", "parent_record_id"],
    ["RecentItems", "RecordId"],
    ["SFRecordName", "Id"],
    ["DpxWebServiceActionsLog", "Id"],
    ["SFAttachments", "parent_id"],
    ["QuillsheetHTML", "record_id"],
    ["QuillsheetSignature", "record_id"],
    [KLOR.getCustomObjectName("Checklist"), KLOR.getCustomObjectName("What_Id")],
  ];
}

/** Replaces an id in logged values. These are JSON, where an id of the device is always a whole text. */
export function renamingInValues({ localId, serverId }: Pick<InsertedRecord, "localId" | "serverId">): Sql[] {
  const [from, to] = [sql`${JSON.stringify(localId)}`, sql`${JSON.stringify(serverId)}`];
  return ["ClientSyncLog", "ClientSuccSyncLog"].map(
    (table) =>
      sql`UPDATE ${sqlName(table)}
        SET old_values = replace(old_values, ${from}, ${to}), new_values = replace(new_values, ${from}, ${to})
        WHERE instr(${LOGGED_VALUES}, ${from}) > 0`,
  );
}
