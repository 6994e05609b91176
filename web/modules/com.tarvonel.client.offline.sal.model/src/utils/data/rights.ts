import type { ObjectDescribe } from "../meta-data/describes.ts";
import { isLocalId } from "../sync-data/change.ts";
import { currentIdOf } from "../sync-data/open-records.ts";

/** Whether the technician may change or delete a record. What the org hasn't heard of yet is their own. */
export function hasRight(
  right: "updateable" | "deletable",
  Id: string | undefined,
  describe: Readonly<Partial<ObjectDescribe>> | undefined,
): boolean {
  const id = currentIdOf(Id);
  return !id || isLocalId(id) || describe?.[right] !== false;
}
