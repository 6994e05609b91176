/**
 * A technician who reports a finished job creates an order and completes it in a single save. The data sync gets this
 * as two steps, as if the order had been saved in between: the office may lock completed orders, and then accepts no
 * more lines or photos for them.
 */
import { packageName } from "#lib/utils";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import { type RecordData, storedPart } from "../../utils/data/writing/column-values.ts";
import type { Change } from "../../utils/sync-data/change.ts";

/** The initial status that the process gives a new order. */
const firstStatus = new WeakMap<DPXDeliveryData, unknown>();

export function noteFirstStatus(data: DPXDeliveryData, header: RecordData): void {
  firstStatus.set(data, storedPart(header[packageName("Order_Status__c")]));
}

/** Returns the change from the initial to the current status, if this save has created the order. */
export function laterStatus(data: DPXDeliveryData, header: RecordData, inserted: readonly Change[]): Change[] {
  const field = packageName("Order_Status__c");
  const [first, status] = [firstStatus.get(data), storedPart(header[field])];
  const change = inserted.find(({ Id }) => Id === header.Id);
  if (!change || !first || !status || first === status) return [];
  const { Id, objectName } = change;
  return [{ Id, objectName, oldValues: { Id, [field]: first }, newValues: { Id, [field]: status } }];
}
