import { isLocalId } from "../sync-data/change.ts";
import { currentIdOf } from "../sync-data/open-records.ts";
import { type ObjectDescribe, shareDescribe } from "./describes.ts";
import { getTableForId } from "./object-maps.ts";

type Right = "updateable" | "deletable";

/** Whether the technician may make records of an object. */
export async function mayMake(objectName: string): Promise<boolean> {
  const describe = await shareDescribe(objectName).catch(() => undefined);
  return describe?.["createable"] !== false;
}

export function mayChange(Id: string): Promise<boolean> {
  return may("updateable", Id);
}

export function mayDelete(Id: string): Promise<boolean> {
  return may("deletable", Id);
}

async function may(right: Right, Id: string): Promise<boolean> {
  const describe = await shareDescribe(getTableForId(currentIdOf(Id))!).catch(() => undefined);
  return hasRight(right, Id, describe);
}

/**
 * Whether the technician may change or delete a record. They may always do so with records that the org doesn't know
 * yet.
 */
export function hasRight(
  right: Right,
  Id: string | undefined,
  describe: Readonly<Partial<ObjectDescribe>> | undefined,
): boolean {
  return !isKnownToOrg(Id) || describe?.[right] !== false;
}

/** The right that the technician needs for writing a record or a field of it: the org has to create what it doesn't know yet. */
export function rightToWrite(Id: string | undefined): "createable" | "updateable" {
  return isKnownToOrg(Id) ? "updateable" : "createable";
}

function isKnownToOrg(Id: string | undefined): boolean {
  const id = currentIdOf(Id);
  return id ? !isLocalId(id) : false;
}
