/** The machines that a work order is about, including those in the org's own fields. */
import { packageName } from "#lib/utils";
import type { DataRecord, FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import { type RecordData, storedPart } from "../utils/data/writing/column-values.ts";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { OfflineRecord } from "../utils.ts";
import { linesOfOrder } from "./lines-of-order.ts";

/** Whether the order has any, as far as its page knows. */
export function showsMachines(order: OfflineRecord): boolean {
  const lines = Object.values(order.details ?? {}).flatMap((section) => section.lines);
  return [order, ...lines].some((each) => ownMachines(OfflineRecord.of(each as RecordData)).length > 0);
}

/** The machines of the order itself, then those of its lines, each once. */
export async function machinesOf(order: OfflineRecord): Promise<string[]> {
  const lines = await linesOfOrder(String(order["Id"]));
  const fields = lines.length > 0 ? (await shareDescribe(packageName("Service_Order_Line__c"))).fields : [];
  return [...new Set([...ownMachines(order), ...lines.flatMap((line) => machinesIn(line, fields))])];
}

export function ownMachines(record: DataRecord): string[] {
  return machinesIn(record, record.getFieldsByType("reference"));
}

function machinesIn(record: RecordData, fields: readonly FieldDescribe[]): string[] {
  const references = fields.filter(({ referenceTo }) => referenceTo?.includes(packageName("Installed_Product__c")));
  return references.flatMap(({ name }) => currentIdOf(String(storedPart(record[name]) ?? "")) || []);
}
