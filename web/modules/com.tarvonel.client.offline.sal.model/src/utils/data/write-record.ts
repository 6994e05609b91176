import type { Outcome } from "#lib/utils";
import { answer } from "../answer.ts";
import { shareDescribe } from "../meta-data/describes.ts";
import { getTableForId } from "../meta-data/object-maps.ts";
import { execQuery, logger } from "../query.ts";
import { insertInto, selectFrom, update } from "../statements.ts";
import type { Change } from "../sync-data/change.ts";
import { addOpenRecords, allIdsOf, currentIdOf, getOwnerId } from "../sync-data/open-records.ts";
import { columnValues, type RecordData } from "./column-values.ts";
import { compareRows, type StoredRow } from "./compare-rows.ts";
import { updateDependentRecords } from "./dependent-records.ts";
import { generateId } from "./local-ids.ts";
import { forgetIntents, runWithIntent } from "./write-intent.ts";

export interface WriteRequest {
  /** The whole record: fields that it lacks are cleared. It receives the id under which it is stored. */
  data: RecordData;
  /** The table. */
  type: string;
  /** The header of a line. */
  parentId?: string;
  /** Gets the change for the change log, or null when the record was like this already. */
  onSuccess?(isInsert: boolean, change: Change | null): void;
  onError?(reason: string): void;
}

export interface Written {
  isInsert: boolean;
  change: Change | null;
}

/** Inserts a record, or updates the one that has its id. The caller hands the change on to the change log. */
export function writeRecord(request: WriteRequest): Outcome<Written> {
  const { onSuccess, onError } = request;
  return answer(write(request), ({ isInsert, change }) => onSuccess?.(isInsert, change), onError);
}

async function write({ data, type, parentId }: WriteRequest): Promise<Written> {
  const describe = await shareDescribe(type);
  const before = data.Id ? await readStored(data, type) : undefined;
  data.Id = data.Id || generateId(type);
  if (!data.Id)
    throw new Error(`A new record of ${type} gets no id, since the object has no key prefix on this device`);

  const change: Change = { Id: data.Id, parentId: currentIdOf(parentId), objectName: type };
  const values = { Id: data.Id, ...columnValues(data, describe, !before) };
  updateDependentRecords(describe.fields, type, data);
  const planned = { Id: data.Id, object_name: type, parentId: change.parentId, before };
  if (!before) {
    addOpenRecords(getOwnerId(), [data.Id]);
    const { intents } = await runWithIntent(insertInto(type, values), { ...planned, operation: "insert" });
    return { isInsert: true, change: { ...change, intents } };
  }

  // two rows may stand for the record, until the sync has replaced its old id everywhere
  const statement = update(type, values, { Id: allIdsOf(data.Id) }).replace("UPDATE", "UPDATE OR REPLACE");
  const { intents, row } = await runWithIntent(statement, { ...planned, operation: "update" });
  const { isUpdated, ...changed } = compareRows(before, row);
  if (isUpdated) return { isInsert: false, change: { ...change, ...changed, intents } };
  forgetIntents(intents);
  return { isInsert: false, change: null };
}

/** The record as it is, if it is there. Its data get the id that the server may have given it meanwhile. */
async function readStored(data: RecordData, table: string): Promise<StoredRow | undefined> {
  const id = currentIdOf(data.Id!);
  data.Id = id;
  const [row] = await execQuery<StoredRow>({ query: selectFrom(table, { Id: allIdsOf(id) }) });
  if (row && !getTableForId(id)) {
    logger().error(`SERIOUS ERROR: Failed to write record in db: ${id}`);
    throw new Error(`Table not found for Id=${id}`);
  }
  return row;
}
