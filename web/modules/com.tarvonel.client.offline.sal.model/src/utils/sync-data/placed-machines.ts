import { packageName } from "#lib/utils";
import { isLocalId } from "./change.ts";

/**
 * A new machine gets the customer of what it is put into, also one that the technician can't see. The org refuses it for good
 * then. Without its customer it may go: the machine or place around it tells whose it is. Answers that customer's id, or
 * nothing where the machine can't do without, or the org doesn't know the customer yet.
 */
export function ownerOfPlaced(record: Record<string, unknown>): string {
  const [site, parent] = [record[packageName("Site__c")], record[packageName("Parent__c")]];
  const owner = String(record[packageName("Company__c")] ?? "");
  return (site || parent) && !isLocalId(owner) ? owner : "";
}
