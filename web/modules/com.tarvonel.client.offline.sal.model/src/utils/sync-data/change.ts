import { KLOR } from "#lib/utils";
import type { Row } from "../../tables.ts";
import type { SeenRows } from "./logged-rows.ts";

/** Field names with their values, and `Id`. */
export type FieldValues = Record<string, unknown>;

/** What happened to a record, as it goes into the change log. */
export interface Change {
  Id: string;
  /** The header of a line. */
  parentId?: string | null;
  recordType?: Row<"ClientSyncLog">["record_type"] | "" | null;
  isAttachment?: boolean;
  objectName?: string | null;
  /** The changed fields of an update; without them the whole record counts as changed. */
  oldValues?: FieldValues | null;
  newValues?: FieldValues | null;
  /** Set by the log: the id before the server gave the record its own. */
  localId?: string;
  /** The ids of the write's notes in `ClientWriteIntent`, which are kept until the change is in the log. */
  intents?: number[];
  /** The logs' rows about the record at the time of the write. */
  logged?: SeenRows;
}

/** A row of either log. */
export interface LoggedChange extends Change {
  operation: "insert" | "update" | "delete";
  modifiedAt: string;
  changeType?: "client" | "server";
  /** The server may have accepted it, although no answer has arrived. */
  isSent?: boolean;
}

export function parseSyncRecord(row: Row<"ClientSyncLog"> | Row<"ClientSuccSyncLog">): LoggedChange {
  const { object_name, change_type, sent } = row as Partial<Row<"ClientSuccSyncLog"> & Row<"ClientSyncLog">>;
  return {
    Id: row.Id,
    parentId: row.parent_id,
    recordType: row.record_type,
    operation: row.operation,
    modifiedAt: row.modified_at,
    oldValues: parse(row.old_values),
    newValues: parse(row.new_values),
    objectName: object_name,
    changeType: change_type,
    isSent: sent === "true",
  };
}

/** Whether the record was made on the device and has not reached the server. */
export function isLocalId(recordId: string): boolean {
  return recordId.includes("_local_") || recordId.startsWith("local_");
}

function parse(values: string): FieldValues | null {
  return values ? KLOR.toObject<FieldValues>(values) : null;
}
