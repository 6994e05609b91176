/**
 * A technician who notes down a finished job makes an order and completes it in one go. The data sync gets that as two
 * steps, as if the order had been saved in between: the office may lock completed orders, and take neither lines nor
 * photos for them.
 */
import { packageName } from "#lib/utils";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import { type RecordData, storedPart } from "../../utils/data/writing/column-values.ts";
import type { Change } from "../../utils/sync-data/change.ts";

/** The status that the process gives to new orders. */
const firstStatus = new WeakMap<DPXDeliveryData, unknown>();

export function noteFirstStatus(data: DPXDeliveryData, header: RecordData): void {
  firstStatus.set(data, storedPart(header[packageName("Order_Status__c")]));
}

/** The change from the first status to the present one, where the page has just stored the order for the first time. */
export function laterStatus(data: DPXDeliveryData, header: RecordData, inserted: readonly Change[]): Change[] {
  const field = packageName("Order_Status__c");
  const [first, status] = [firstStatus.get(data), storedPart(header[field])];
  const change = inserted.find(({ Id }) => Id === header.Id);
  if (!change || !first || !status || first === status) return [];
  const { Id, objectName } = change;
  return [{ Id, objectName, oldValues: { Id, [field]: first }, newValues: { Id, [field]: status } }];
}
