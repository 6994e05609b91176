/** The machines that a work order is about, also those in fields of the org's own. */
import { packageName } from "#lib/utils";
import { DataRecord, type FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import { type RecordData, storedPart } from "../utils/data/column-values.ts";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { execQuery, type OfflineRecord } from "../utils.ts";

/** Whether there are any, as far as the order's page shows that. */
export function showsMachines(order: OfflineRecord): boolean {
  const lines = Object.values(order.details ?? {}).flatMap((section) => section.lines);
  return [order, ...lines].some((each) => each instanceof DataRecord && ownMachines(each).length > 0);
}

/** Those of the order itself, then those of its lines, each once. */
export async function machinesOf(order: OfflineRecord): Promise<string[]> {
  const table = packageName("Service_Order_Line__c");
  const machines = ownMachines(order);
  if (getIdForTable(table)) {
    const query = selectFrom(table, { [packageName("Service_Order__c")]: allIdsOf(String(order["Id"])) });
    const [lines, { fields }] = await Promise.all([execQuery<RecordData>({ query }), shareDescribe(table)]);
    machines.push(...lines.flatMap((line) => machinesIn(line, fields)));
  } // else the technician may not see lines
  return [...new Set(machines)];
}

function ownMachines(record: DataRecord): string[] {
  return machinesIn(record, record.getFieldsByType("reference"));
}

function machinesIn(record: RecordData, fields: readonly FieldDescribe[]): string[] {
  const references = fields.filter(({ referenceTo }) => referenceTo?.includes(packageName("Installed_Product__c")));
  return references.flatMap(({ name }) => currentIdOf(String(storedPart(record[name]) ?? "")) || []);
}
