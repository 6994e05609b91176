import { packageName, withFallback } from "#lib/utils";
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";

type Values = Record<string, unknown>;

/** The customer whose tree the record belongs to, or an empty text. */
export async function accountOf(objectName: string, record: Values): Promise<string> {
  if (objectName === packageName("Site__c")) return idIn(record, "Account__c");
  return objectName === packageName("Installed_Product__c") ? accountOfMachine(record) : accountOfOrder(record);
}

/** An order belongs to the tree of its machine, even if another customer pays for it. */
async function accountOfOrder(order: Values): Promise<string> {
  const machine = idIn(order, "Component__c");
  return machine ? accountOfMachine(await read(machine)) : accountOfSite(order);
}

async function accountOfMachine(machine: Values): Promise<string> {
  return idIn(machine, "Company__c") || accountOfSite(machine);
}

async function accountOfSite(record: Values): Promise<string> {
  return idIn(await read(idIn(record, "Site__c")), "Account__c");
}

function idIn(record: Values, fieldName: string): string {
  return String(storedPart(record[packageName(fieldName)]) ?? "");
}

/** Empty for a record that isn't on the device. */
async function read(recordId: string): Promise<Values> {
  return recordId ? withFallback(Data.getRecord({ Id: recordId }), () => ({})) : {};
}
