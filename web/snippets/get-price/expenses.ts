/*
 * Prices an expense line by the contract's rate for its type of expense, or else by the warranty.
 * The warranty counts only where the contract has no list of expenses at all: a list that lacks
 * the type leaves the line unpriced. Either way the cover is settled before the amount is billed,
 * since bill takes off what Covered__c holds.
 */
import { numberIn, threeDecimals } from "./amounts.ts";
import { applyServiceOffering, applyWarranty } from "./coverage.ts";
import type { RowOf } from "./definition.ts";
import type { Line } from "./line.ts";

export function processExpenseLine(line: Line): void {
  const type = line.get("Expense_Type__c");
  if (!type) return;
  const { agreed, warranty } = line.terms;
  const rate = agreed.expenses?.find(({ Expense_Type__c }) => Expense_Type__c === type);
  if (rate) billByContract(line, rate);
  else if (warranty && !agreed.expenses) billUnderWarranty(line);
  else {
    line.leaveUnpriced();
    line.addLogWorkOrderLine("TAG022", type);
  }
}

/** The factor by which a contract multiplies the technician's own costs, by type of rate. */
const markups: Record<string, (rate: number) => number> = {
  "Markup %": (rate) => (100 + rate) / 100,
  "Discount %": (rate) => (100 - rate) / 100,
  Actuals: () => 1,
};

function billByContract(line: Line, { Rate__c, Rate_Type__c: type }: RowOf<"CONTRACT_EXPENSE">): void {
  const rate = numberIn(Rate__c);
  line.set("Covered__c", 0);
  applyServiceOffering(line, "expenses", line.terms.agreed.offering);
  line.addLogWorkOrderLine("TAG020");

  const isFlat = type === "Flat Rate";
  const isPrice = isFlat || type === "Per Unit";
  const costs = Math.max(numberIn(line.unitPrice), 0);
  const price = isPrice ? rate : costs * (markups[type]?.(rate) ?? 0);
  const quantity = isFlat ? 1 : threeDecimals(line.quantity);
  // Only a rate that is a price replaces the unit price. A markup must not: the next pricing would
  // take the result as the costs and mark it up again.
  if (isPrice) line.unitPrice = price;
  line.set("Billable_Quantity__c", quantity);
  line.bill(Number(quantity) * price);
  line.set("Applied_Rate_Type__c", type);
}

function billUnderWarranty(line: Line): void {
  const quantity = threeDecimals(line.quantity);
  line.set("Covered__c", 0);
  applyWarranty(line, "expenses");
  line.set("Billable_Quantity__c", quantity);
  line.bill(Number(quantity) * numberIn(line.unitPrice));
}
