import { groupsOf } from "../../groups.ts";
import { getTableForId } from "../../meta-data/object-maps.ts";
import { execQuery, logger } from "../../query.ts";
import { selectFrom } from "../../statements.ts";
import { compareRows, type StoredRow, type UpdatedValues } from "./compare-rows.ts";

/** Makes the update, and calls back with the ids of the records that it has written. */
export type UpdateRecords = (done: (recordIds: string[]) => void) => void;

/** Runs the caller's update, and reports what it has changed in each record. */
export async function getUpdatedValues(
  recordIds: string[],
  updateRecords: UpdateRecords,
  callback: (results: Record<string, UpdatedValues>) => void,
): Promise<void> {
  const before = await readStoredRows(recordIds);
  const written = await new Promise<string[]>((resolve) => updateRecords(resolve));
  const after = await readStoredRows(written.filter((id) => before.has(id)));
  const compared = [...after].map(([id, row]) => [id, compareRows(before.get(id)!, row)] as const);
  callback(Object.fromEntries(compared));
}

/**
 * The rows by id, read with one query a table. An id without a row has an empty one. Rows that can't be read are left
 * out.
 */
export async function readStoredRows(recordIds: string[]): Promise<Map<string, StoredRow>> {
  const rows = new Map<string, StoredRow>();
  await Promise.all(
    [...groupsOf(recordIds, getTableForId)].map(async ([table, ids]) => {
      try {
        if (!table) throw new Error("there is no such table");
        const found = await execQuery<StoredRow>({ query: selectFrom(table, { Id: ids }) });
        for (const id of ids) rows.set(id, {});
        for (const row of found) rows.set(String(row["Id"]), row);
      } catch {
        for (const id of ids) logger().error(`SERIOUS ERROR: Failed to write record in db: ${id}`);
      }
    }),
  );
  return rows;
}
