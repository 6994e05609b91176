import type { Crm } from "#org/crm/crm";
import { Refusal } from "#org/refusal";
import { textsOf } from "#org/soap/xml";

/** A call of one of the org's own web services. */
export interface WebServiceCall {
  /** "Class.method" */
  service: string;
  /** The record that it was about. */
  recordId?: string;
}

/** What the org's own web services do. Any other class and method is called in vain, and says nothing. */
const services: Record<string, (recordId: string, crm: Crm) => void> = {
  "DemoService.CheckEntitlement": (recordId, crm) => {
    crm.update(recordId, { ZAVAZ__Is_Entitlement_Performed__c: true });
  },
  "DemoService.Refuse": () => {
    throw new Refusal(500, "Billing is closed.");
  },
};

export function callWebService(service: string, call: string, crm: Crm, calls: WebServiceCall[]): void {
  // a save names its record, a step of a menu passes it on as a value
  const [recordId = ""] = [...textsOf(call, "targetRecordId"), ...textsOf(call, "value1")].filter(Boolean);
  calls.push({ service, recordId });
  services[service]?.(recordId, crm);
}
