/** Puts the ids that the server has given to new records in the places of those that they had on the device. */
import { KLOR } from "#lib/utils";
import "#modules/com.tarvonel.client.dpxconsole/src/impl/namespace";
import { DatetimeUtil } from "#lib/datetimeutils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { deleteFrom, insertInto, sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { batchesOf } from "../syncevent/record-writes.ts";

export interface InsertedRecord {
  object: string;
  localId: string;
  serverId: string;
  /** The technician has deleted it while it was on its way. */
  isGone?: boolean;
}

interface Device {
  /** The ids of the device that stand among logged values. */
  mentioned: ReadonlySet<string>;
  /** An org without checklists has no table for them. */
  tables: ReadonlySet<string>;
}

const BATCH = 200;

/**
 * Everything goes in one transaction: a device that loses its power in between still has the record under its old id and
 * in the log, and hears the new id when it sends the record once more.
 */
export function renamingStatements(inserted: readonly InsertedRecord[], { mentioned, tables }: Device): string[] {
  const places = placesOfIds().filter(([table]) => tables.has(table));
  const remains = inserted.filter(({ isGone }) => !isGone);
  return [
    // what was changed after the creation may be news to the server
    ...batchesOf(remains, BATCH).map(
      (batch) => `${renaming("ClientSyncLog", "Id", batch, "operation = 'update'")} AND coalesce(new_values, '') <> ''`,
    ),
    ...batchesOf(inserted, BATCH).flatMap((batch) => {
      const Id = batch.map(({ localId }) => localId);
      return [
        deleteFrom("ClientSyncLog", { Id, operation: "insert" }),
        deleteFrom("ClientSyncConflict", { Id }),
        ...places.map(([table, column]) => renaming(table, column, batch)),
      ];
    }),
    ...[...new Set(remains.map(({ object }) => object))].flatMap((object) => {
      const own = remains.filter((record) => record.object === object);
      return batchesOf(own, BATCH).map((batch) => renaming(object, "Id", batch));
    }),
    ...inserted.filter(({ localId }) => mentioned.has(localId)).flatMap(renamingInValues),
    ...inserted.filter(({ isGone }) => isGone).map(({ serverId }) => insertInto("ClientSyncLog", deletionOf(serverId))),
  ];
}

/** The columns that hold ids of any object, beside the records' own. */
function placesOfIds(): [table: string, column: string][] {
  return [
    ["ClientSyncLog", "parent_id"],
    ["ClientSuccSyncLog", "Id"],
    ["ClientSuccSyncLog", "parent_id"],
    ["ClientWriteIntent", "Id"],
    ["ClientWriteIntent", "parent_id"],
    ["RecentItems", "RecordId"],
    ["DpxWebServiceActionsLog", "Id"],
    ["SFAttachments", "parent_id"],
    ["QuillsheetHTML", "record_id"],
    ["QuillsheetSignature", "record_id"],
    [KLOR.getCustomObjectName("Checklist"), KLOR.getCustomObjectName("What_Id")],
  ];
}

function renaming(table: string, column: string, records: readonly InsertedRecord[], more?: string): string {
  const name = sqlName(column);
  const cases = records.map(({ localId, serverId }) => `WHEN ${sqlLiteral(localId)} THEN ${sqlLiteral(serverId)}`);
  const ids = sqlLiteral(records.map(({ localId }) => localId));
  const assignments = [`${name} = CASE ${name} ${cases.join(" ")} END`, ...(more ? [more] : [])];
  return `UPDATE OR REPLACE ${sqlName(table)} SET ${assignments.join(", ")} WHERE ${name} IN (${ids})`;
}

/** The logs hold values as JSON, where an id of the device stands nowhere but as a whole text. */
function renamingInValues({ localId, serverId }: InsertedRecord): string[] {
  const [from, to] = [localId, serverId].map((id) => sqlLiteral(JSON.stringify(id)));
  return ["ClientSyncLog", "ClientSuccSyncLog"].map(
    (table) =>
      `UPDATE ${table} SET old_values = replace(old_values, ${from}, ${to}), new_values = replace(new_values, ${from}, ${to})
       WHERE instr(coalesce(old_values, '') || coalesce(new_values, ''), ${from}) > 0`,
  );
}

/** For the log, where the server has got something that is gone from the device. */
export function deletionOf(Id: string): Partial<Row<"ClientSyncLog">> {
  const modified_at = DatetimeUtil.getCurrentDatetimeGMT();
  return { Id, operation: "delete", record_type: "master", parent_id: "", modified_at };
}
