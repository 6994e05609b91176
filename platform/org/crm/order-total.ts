import { combine } from "#modules/com.tarvonel.client.runtime/src/jsee/advanced-expression";
import type { Crm } from "#org/crm/crm";
import type { OwnCode } from "#org/crm/own-code";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";
import { readData } from "#org/data-files";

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

/** The sum of the lines, or nothing as long as one of them has no price, or nobody has priced any. */
function totalOf(order: CrmRecord, crm: Crm): number | null {
  const lines = crm.whereAny(LINE, ORDER, [order.Id]);
  if (!lines.some((line) => line["ZAVAZ__Priced_For__c"]) || lines.some(isUnpriced)) return null;
  const amounts = [order["ZAVAZ__Travel_Rate__c"], ...lines.map((line) => line["ZAVAZ__Billable_Line_Price__c"])];
  return Number(amounts.reduce<number>((sum, amount) => sum + Number(amount ?? 0), 0).toFixed(2));
}

/** Asks the same as the report, so that there is no amount where the report has no total. */
function isUnpriced(line: CrmRecord): boolean {
  const { EXP_UNPRICED } =
    readData<Record<string, { logic: string; conditions: string[] }>>("configuration/expressions");
  const { logic, conditions } = EXP_UNPRICED!;
  const results = conditions.map((condition) => {
    const [name = "", operator = "", value] = condition.split(" ");
    return TESTS[operator]!(line[name] ?? "", value);
  });
  return combine(logic, results);
}

const TESTS: Record<string, (value: Value, wanted?: string) => boolean> = {
  eq: (value, wanted) => String(value) === wanted,
  ne: (value, wanted) => String(value) !== wanted,
  isnull: (value) => value === "",
  isnotnull: (value) => value !== "",
};
