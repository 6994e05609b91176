import { KLOR, packageName, withFallback } from "#lib/utils";
import { getAllReferences } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/references";

/**
 * The part and the order of a line, or the machine of readings: their own names are mere numbers. Empty for records with a name
 * that technicians know.
 */
export async function namesOfOwners(objectName: string, record: Record<string, unknown>): Promise<string> {
  const isLine = objectName === KLOR.getCustomObjectName("Service_Order_Line");
  const ofLine = [packageName("Product__c"), KLOR.getCustomObjectName("Service_Order")];
  const fields = (isLine ? ofLine : [machineField()]).filter((field) => record[field]);
  if (fields.length === 0) return "";
  const references = getAllReferences({ data: [{ ...record }], replaceReferenceWithString: true });
  const [named] = await withFallback(references, () => [record]); // a conflict is shown in any case
  const names = fields.flatMap((field) => (named![field] === record[field] ? [] : String(named![field])));
  return names.join(", ");
}

/** The field of readings for their machine. */
export function machineField(): string {
  return packageName("SM_Installed_Product_Id__c");
}
