import type { OwnCode, Saving } from "#org/crm/own-code";
import type { Value } from "#org/crm/values";

const LINE = "ZAVAZ__Service_Order_Line__c";
const ORDER = "ZAVAZ__Service_Order__c";

/** A line's price: for how much it was worked out, and what it came to. */
const PRICE = ["ZAVAZ__Billable_Quantity__c", "ZAVAZ__Billable_Line_Price__c"];
const ESTIMATE = ["ZAVAZ__Estimated_Line_Total__c"];
/** The order's field with the sum of each. */
const SUMS = new Map([
  [PRICE, "ZAVAZ__Proforma_Invoice_Amount__c"],
  [ESTIMATE, "ZAVAZ__Estimated_Total__c"],
]);

/** What both are worked out from. */
const GROUNDS = [
  "ZAVAZ__Line_Type__c",
  "ZAVAZ__Product__c",
  "ZAVAZ__Activity_Type__c",
  "ZAVAZ__Expense_Type__c",
  "ZAVAZ__Actual_Quantity2__c",
  "ZAVAZ__Actual_Price2__c",
  "ZAVAZ__Start_Date_and_Time__c",
  "ZAVAZ__End_Date_and_Time__c",
  "ZAVAZ__Is_Billable__c",
];

/**
 * Devices work out what the lines of an order cost. Empties that here as soon as somebody changes a line without it, so that no
 * customer signs for 3 parts where 5 were used.
 */
export const emptyOutdatedPrices: OwnCode = (saving) => {
  const { object, record, before, crm } = saving;
  const isBilled = [record, before].some((each) => each?.["ZAVAZ__Is_Billable__c"]);
  if (object !== LINE || !isBilled) return;
  const outdated = [PRICE, ESTIMATE].filter((amount) => isOutdated(amount, saving));
  for (const name of outdated.flat()) record[name] = null;
  return () => {
    const order = crm.forPrograms.find(record[ORDER]);
    const sums = outdated.map((amount) => SUMS.get(amount)!).filter((sum) => (order?.[sum] ?? null) !== null);
    if (order && sums.length > 0) crm.forPrograms.update(order.Id, Object.fromEntries(sums.map((sum) => [sum, null])));
  };
};

function isOutdated(amount: string[], { record, before }: Saving): boolean {
  const hasChanged = (name: string) => (record[name] ?? null) !== (before?.[name] ?? null);
  if (GROUNDS.some(hasChanged) && !amount.some(hasChanged)) return true;
  return amount === PRICE && (Boolean(record["IsDeleted"]) || isForAnotherQuantity(record));
}

/** A price may arrive from a device after somebody else has changed the quantity. */
function isForAnotherQuantity(record: Saving["record"]): boolean {
  const billed = Number(record["ZAVAZ__Billable_Quantity__c"]);
  const counted = quantityOf(record);
  return billed !== 0 && counted !== undefined && Math.abs(billed - counted) > 0.001;
}

/** The demonstration's contracts bill work by its true length. */
function quantityOf(record: Saving["record"]): number | undefined {
  if (record["ZAVAZ__Line_Type__c"] === "Parts") return Number(record["ZAVAZ__Actual_Quantity2__c"]);
  const [start, end] = ["Start", "End"].map((name) => timeIn(record[`ZAVAZ__${name}_Date_and_Time__c`]));
  return record["ZAVAZ__Line_Type__c"] === "Labor" && start && end ? (end - start) / 3_600_000 : undefined;
}

function timeIn(value: Value | undefined): number {
  return Date.parse(String(value)) || 0;
}
