import { Answer, type Outcome } from "#lib/utils";
import { getTableForId } from "../../meta-data/object-maps.ts";
import { logger } from "../../query.ts";
import type { Change } from "../../sync-data/change.ts";
import { currentIdOf, getOwnerId, removeOpenRecord } from "../../sync-data/open-records.ts";
import { inWords } from "../in-words.ts";
import { type Plan, runPlans } from "./write-intent.ts";

export interface DeleteRequest {
  Id: string;
  /** The id of the header, if the record is a line. */
  parentId?: string;
  /** The date of the version that the technician has seen; by default the stored one. */
  seen?: string;
  /** Gets the change for the change log. */
  onSuccess?(change: Change): void;
  onError?(reason: string): void;
}

/** Deletes a record. The caller hands the change on to the change log. */
export function deleteRecord(request: DeleteRequest): Outcome<Change> {
  return Answer.of(inWords(remove(request))).tell(request);
}

async function remove(request: DeleteRequest): Promise<Change> {
  const [deleted] = await runPlans([planDeletion(request)]);
  return deleted!.change!;
}

export function planDeletion({ Id, parentId, seen }: DeleteRequest): Plan {
  const id = currentIdOf(Id);
  removeOpenRecord(getOwnerId(), id);
  const table = getTableForId(id);
  if (!table) {
    logger().error(`SERIOUS ERROR: Failed to delete because table not found for Id=${id}`);
    throw new Error(`Table not found for Id=${id}`);
  }
  const change = { Id: id, parentId, objectName: table };
  return {
    write: { ...change, operation: "delete", seen },
    finish: ({ intents, logged, before: oldValues }) => {
      return { isInsert: false, change: { ...change, oldValues, intents, logged } };
    },
  };
}
