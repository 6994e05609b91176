import { KLOR, packageName, withFallback } from "#lib/utils";
import { getAllReferences } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/references";

/** The part and the order of a line, whose own name is a mere number. Empty for other records. */
export async function partAndOrder(objectName: string, record: Record<string, unknown>): Promise<string> {
  if (objectName !== KLOR.getCustomObjectName("Service_Order_Line")) return "";
  const fields = [packageName("Product__c"), KLOR.getCustomObjectName("Service_Order")];
  const references = getAllReferences({ data: [{ ...record }], replaceReferenceWithString: true });
  const [named] = await withFallback(references, () => [record]); // a conflict is shown in any case
  const isNamed = (field: string) => record[field] && named![field] !== record[field];
  return fields
    .filter(isNamed)
    .map((field) => named![field])
    .join(", ");
}
