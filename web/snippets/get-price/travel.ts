/*
 * Prices a travel line. The policy's unit picks one of `ways`, which sets the billed quantity and
 * returns a rate with the amount; a rate above zero becomes the unit price, and the amount is
 * billed after coverage has been applied. Without a policy, or without a rate above zero, the line
 * is charged at the price it already has, but only if its terms include a warranty.
 */
import { numberIn, threeDecimals } from "./amounts.ts";
import { applyCoverage } from "./coverage.ts";
import type { RowOf } from "./definition.ts";
import { billedHours } from "./durations.ts";
import type { Line } from "./line.ts";
import type { TravelPolicy } from "./order-travel.ts";

/** Prices travel by the work order's policy, if one applies to the line. */
export function processTravelLine(line: Line, policy?: TravelPolicy): void {
  if (!policy) {
    billUnderWarranty(line);
    return;
  }
  line.addLogWorkOrderLine("TAG021");
  const priceOf = ways[policy.Unit__c ?? ""];
  // A policy without a unit ends up here too, as the empty string is no key of `ways`.
  if (!priceOf) {
    line.clear();
    line.addLogWorkOrderLine("TAG023");
    $EXPR.Logger.warn(line.definition.text("TAG023"));
    return;
  }
  const { rate, amount } = priceOf(line, policy);
  line.set("Covered__c", line.get("Covered__c") || 0);
  if (numberIn(rate) > 0) {
    applyCoverage(line, "travel");
    line.unitPrice = rate;
    line.bill(amount);
    line.set("Applied_Rate_Type__c", policy.Unit__c);
  } else billUnderWarranty(line);
}

/** Bills the technician's own price, without any reduction. */
function billUnderWarranty(line: Line): void {
  if (!line.terms.warranty) return;
  // The charge below uses this same value, so that it agrees with the quantity written to the
  // line.
  const hours = threeDecimals(line.minutes / 60);
  line.set("Billable_Quantity__c", hours);
  line.charge(Number(hours) * numberIn(line.unitPrice));
}

interface TravelPrice {
  rate: unknown;
  amount: number;
}

/** The ways to charge for travel line by line. */
const ways: Record<string, (line: Line, policy: TravelPolicy) => TravelPrice> = {
  "Per Hour"(line, { Rate__c: rate }) {
    const { hours } = line.terms;
    const quantity = billedHours(line.minutes, {
      rounding: hours?.Travel_Rounding_Type__c,
      step: hours?.Round_Travel_To_Nearest__c,
      minimum: hours?.Minimum_Travel__c,
    });
    line.set("Billable_Quantity__c", quantity);
    return { rate, amount: Number(quantity) * numberIn(rate) };
  },

  "Tiered Per Mile/Km"(line) {
    line.clear();
    // Both bounds of a tier are inclusive, so a distance on a shared bound gets the tier that
    // comes first.
    const tier = line.definition.rows("CONTRACT_MILEAGETIERS")?.find((each) => isWithin(each, line.quantity));
    if (!tier) return { rate: 0, amount: 0 };
    const { Unit__c: unit, Rate__c: rate } = tier;
    // A flat rate is billed once, whatever the distance: a rate of 30 gives 1 × 30.
    const quantity = unit === "Flat Rate" ? 1 : threeDecimals(line.quantity);
    line.set("Billable_Quantity__c", quantity);
    return { rate, amount: Number(quantity) * numberIn(rate) };
  },
};

function isWithin({ Minimum__c, Maximum__c }: RowOf<"CONTRACT_MILEAGETIERS">, distance: number): boolean {
  // An empty bound has to be ruled out first, because `Number("")` is 0 and would pass for a real
  // limit. A bound of 0 is accepted.
  const isLimited = [Minimum__c, Maximum__c].every((bound) => (bound ?? "") !== "");
  return isLimited && Number(Minimum__c) <= distance && distance <= Number(Maximum__c);
}
