import type { Crm } from "#org/crm/crm";
import { Refusal } from "#org/refusal";
import { textsOf } from "#org/soap/xml";
import type { State } from "#org/state";

/** A call of one of the org's own web services. */
export interface WebServiceCall {
  /** "Class.method" */
  service: string;
  /** The record that it was called for. */
  recordId?: string;
}

/** The org's own web services, by "Class.method". A call of any other one succeeds and does nothing. */
export type WebServices = Record<string, (recordId: string, crm: Crm) => void | Promise<void>>;

export const demonstrationServices: WebServices = {
  "DemoService.CheckEntitlement": (recordId, crm) => {
    crm.update(recordId, { ZAVAZ__Is_Entitlement_Performed__c: true });
  },
  "DemoService.Refuse": () => {
    throw new Refusal(500, "Billing is closed.");
  },
};

/** A record's id has to come before its values. */
const MISPLACED = /<\/targetRecordAsKeyValue>\s*<((?:target|source)RecordId)>/;

export async function callWebService(service: string, call: string, crm: Crm, state: State): Promise<void> {
  const misplaced = MISPLACED.exec(call)?.[1];
  if (misplaced) throw new Refusal(500, `Element ${misplaced} invalid at this location`);
  // a save names its record; a step of a wizard passes it on as a value
  const [recordId = ""] = [...textsOf(call, "targetRecordId"), ...textsOf(call, "value1")].filter(Boolean);
  state.webServiceCalls.push({ service, recordId });
  await state.webServices[service]?.(recordId, crm);
}
