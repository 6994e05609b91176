import type { Crm } from "#org/crm/crm";
import { isUsed } from "#org/crm/outdated-prices";
import type { OwnCode } from "#org/crm/own-code";
import type { CrmRecord } from "#org/crm/records";

const LINE = "ZAVAZ__Service_Order_Line__c";
const ORDER = "ZAVAZ__Service_Order__c";
const TOTAL = "ZAVAZ__Proforma_Invoice_Amount__c";

/**
 * Works out the invoice amount of an order whenever the order or one of its lines is saved. Devices and the office may know
 * different lines, so none of them can tell what all of them cost.
 */
export const addUpOrders: OwnCode = ({ object, record, before, crm }) => {
  if (object === ORDER) record[TOTAL] = totalOf(record, crm.forPrograms);
  if (object !== LINE) return;
  return () => {
    const programs = crm.forPrograms;
    for (const id of new Set([record[ORDER], before?.[ORDER]])) {
      const order = programs.find(id);
      if (order && totalOf(order, programs) !== (order[TOTAL] ?? null)) programs.update(order.Id, {});
    }
  };
};

/** The sum of what was used, or nothing as long as a price is missing. */
function totalOf(order: CrmRecord, crm: Crm): number | null {
  const used = crm.whereAny(LINE, ORDER, [order.Id]).filter(isUsed);
  const billed = used.filter((line) => line["ZAVAZ__Is_Billable__c"]);
  const travel = order["ZAVAZ__Travel_Rate__c"];
  if ((used.length === 0 && !travel) || !billed.every((line) => line["ZAVAZ__Priced_For__c"])) return null;
  const amounts = [travel, ...billed.map((line) => line["ZAVAZ__Billable_Line_Price__c"])];
  return Number(amounts.reduce<number>((sum, amount) => sum + Number(amount ?? 0), 0).toFixed(2));
}
