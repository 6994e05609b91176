/*
 * Deletes a record by whatever id the caller knows: the id is first turned into the current one,
 * which decides the table. The record leaves the open ones, then its row is deleted under all ids
 * that `allIdsOf` gives. The deletion runs together with an intent that describes it, and the
 * resulting intents travel back within the change.
 */
import type { Outcome } from "#lib/utils";
import { answer } from "../answer.ts";
import { getTableForId } from "../meta-data/object-maps.ts";
import { logger } from "../query.ts";
import { deleteFrom } from "../statements.ts";
import type { Change } from "../sync-data/change.ts";
import { allIdsOf, currentIdOf, getOwnerId, removeOpenRecord } from "../sync-data/open-records.ts";
import { deleteDependentEntry } from "./dependent-records.ts";
import { runWithIntent } from "./write-intent.ts";

export interface DeleteRequest {
  Id: string;
  /** The header of a line. */
  parentId?: string;
  /** Gets the change for the change log. */
  onSuccess?(change: Change): void;
  onError?(reason: string): void;
}

/** Deletes a record. The caller hands the change on to the change log. */
export function deleteRecord(request: DeleteRequest): Outcome<Change> {
  return answer(remove(request), request.onSuccess, request.onError);
}

async function remove({ Id, parentId }: DeleteRequest): Promise<Change> {
  const id = currentIdOf(Id);
  removeOpenRecord(getOwnerId(), id);
  const table = getTableForId(id);
  // Without a table there is nothing to delete from, so the request fails before a statement runs.
  if (!table) {
    logger().error(`SERIOUS ERROR: Failed to delete because table not found for Id=${id}`);
    throw new Error(`Table not found for Id=${id}`);
  }
  const change = { Id: id, parentId, objectName: table };
  const intents = await runWithIntent(deleteFrom(table, { Id: allIdsOf(id) }), { ...change, operation: "delete" });
  deleteDependentEntry(id);
  return { ...change, intents };
}
