import { packageName } from "#lib/utils";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import { execQuery, MetaData, type OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/column-values";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

type Values = Record<string, unknown>;

/** Whether a record is a work order about a machine, as far as its page shows that. */
export function servesMachine(order: OfflineRecord): boolean {
  if (order.getTableName() !== packageName("Service_Order__c")) return false;
  if (machinesIn(order, order.getFieldsByType("reference")).length > 0) return true; // also in fields of the org's own
  const lines = Object.values(order.details ?? {}).flatMap((section) => section.lines as Values[]);
  return lines.some((line) => storedPart(line[packageName("Component__c")]));
}

/** The machines that a work order is about: those of the order itself, then those of its lines. */
export async function machinesOf(order: OfflineRecord): Promise<string[]> {
  const own = machinesIn(order, order.getFieldsByType("reference"));
  const table = packageName("Service_Order_Line__c");
  if (!MetaData.getIdForTable(table)) return [...new Set(own)]; // the technician may not see lines
  const orderId = String(order["Id"]);
  const query = selectFrom(table, { [packageName("Service_Order__c")]: allIdsOf(orderId) });
  const [lines, { fields }] = await Promise.all([execQuery({ query }), MetaData.describeObject({ objectName: table })]);
  return [...new Set([...own, ...lines.flatMap((line) => machinesIn(line, fields))])];
}

function machinesIn(record: Values, fields: readonly FieldDescribe[]): string[] {
  const references = fields.filter(({ referenceTo }) => referenceTo?.includes(packageName("Installed_Product__c")));
  return references.map(({ name }) => String(storedPart(record[name]) ?? "")).filter((id) => id);
}
