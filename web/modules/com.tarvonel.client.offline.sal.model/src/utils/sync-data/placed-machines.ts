import { packageName } from "#lib/utils";
import { isLocalId } from "./change.ts";

/**
 * A new machine gets the customer of the machine or place that it is put into, even if the technician can't see that
 * customer. The org would then refuse the machine for good, but accepts it without a customer, since its place tells
 * whose it is. Returns the id of the customer that can be left out. There is none if the machine needs it, or if the org
 * doesn't know the customer yet.
 */
export function ownerOfPlaced(record: Record<string, unknown>): string {
  const [site, parent] = [record[packageName("Site__c")], record[packageName("Parent__c")]];
  const owner = String(record[packageName("Company__c")] ?? "");
  return (site || parent) && !isLocalId(owner) ? owner : "";
}
