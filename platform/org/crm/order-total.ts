import type { Crm } from "#org/crm/crm";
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

/**
 * The sum of the lines, or nothing as long as nobody has priced them as they are now. A line that no price book knows adds nothing:
 * the report says that the total follows.
 */
function totalOf(order: CrmRecord, crm: Crm): number | null {
  const lines = crm.whereAny(LINE, ORDER, [order.Id]);
  const isPriced = (line: CrmRecord) => Boolean(line["ZAVAZ__Priced_For__c"]);
  const billed = lines.filter((line) => line["ZAVAZ__Is_Billable__c"]);
  if (!lines.some(isPriced) || !billed.every(isPriced)) return null;
  const amounts = [order["ZAVAZ__Travel_Rate__c"], ...billed.map((line) => line["ZAVAZ__Billable_Line_Price__c"])];
  return Number(amounts.reduce<number>((sum, amount) => sum + Number(amount ?? 0), 0).toFixed(2));
}
