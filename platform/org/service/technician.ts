import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";

/** The record that stands for this person among the technicians. */
export function technicianOf(crm: Crm): CrmRecord | undefined {
  return crm.whereAny("ZAVAZ__Service_Group_Members__c", "ZAVAZ__User__c", [crm.user.Id])[0];
}

/** Where the parts in the technician's van are booked. */
export function stockOf(crm: Crm): CrmRecord | undefined {
  return crm.find(technicianOf(crm)?.["ZAVAZ__Inventory_Location__c"]);
}
