import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";

/** This person's record among the technicians. */
export function technicianOf(crm: Crm): CrmRecord | undefined {
  return crm.whereAny("ZAVAZ__Service_Group_Members__c", "ZAVAZ__User__c", [crm.user.Id])[0];
}

/** The inventory location of the technician's van. */
export function stockOf(crm: Crm): CrmRecord | undefined {
  return crm.find(technicianOf(crm)?.["ZAVAZ__Inventory_Location__c"]);
}
