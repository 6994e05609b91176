/*
 * Turns a work order's travel, lines and contract rule into one total, written to the header.
 * Travel is charged first, then the applicable rule is looked up and noted; a fixed price ends the
 * work there, and otherwise each line is priced and the sum is limited or raised by the rule. The
 * header and lines of the context are changed in place, so a caller that may have to undo a failed
 * run needs a copy made beforehand.
 */
import type { Pair, SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { numberIn } from "./amounts.ts";
import { firstApplying } from "./conditions.ts";
import type { Definition, RowOf } from "./definition.ts";
import { Fields, getFieldAPI } from "./fields.ts";
import { getMasterWorkOrder } from "./master-work-order.ts";
import { chargeTravel } from "./order-travel.ts";
import { type Entitlement, priceLine } from "./price-line.ts";

type PricingRule = RowOf<"CONTRACT_PRICINGRULES">;

const TOTAL = "Proforma_Invoice_Amount__c";

/** Prices travel and every line of a work order, and adds up the total. A contract may fix or limit the total. */
export function continueApplyPriceBook(context: SaveRequest, definition: Definition, entitlement: Entitlement): void {
  const header = headerOf(context);
  const travel = chargeTravel(header, definition);
  const rule = applyPricingRule(header, definition);
  const totalField = header.find(TOTAL) ?? header.add(TOTAL, { value: 0, value1: 0 });
  if (rule?.Rate_Type__c === "Fixed") {
    totalField.value = rule.Rate__c;
    return;
  }
  const lines = context.detailRecords
    .flatMap((section) => section?.records ?? [])
    .flatMap((line) => (line?.targetRecordAsKeyValue ? [line.targetRecordAsKeyValue] : []));
  const order = { definition, entitlement, travel, header };
  // a page may show a line in two sections
  const prices = new Map(lines.map((line, index) => [idIn(line) || index, priceLine(line, order)]));
  const total = [...prices.values()].reduce((sum, price) => sum + price, travel.amount);
  // A negative sum counts as 0 before the rule is applied, so −20 with a surcharge of 15 gives 15.
  totalField.value = boundedBy(rule, Math.max(total, 0));
}

/**
 * Lines without an Id are told apart by their index in the map above, so they are not merged into
 * one.
 */
const idIn = (line: Pair[]) => line.find(({ key }) => key === "Id")?.value;

export function headerOf(context: SaveRequest): Fields {
  return new Fields(context.headerRecord.records[0]!.targetRecordAsKeyValue);
}

/** Notes in the work order which of the contract's pricing rules applies. */
function applyPricingRule(header: Fields, definition: Definition): PricingRule | undefined {
  const order = getMasterWorkOrder(header, definition);
  const rules = getPricingRuleInfo(definition);
  if (!rules) {
    header.put("Rate_Pricing_Rule__c", 0);
    header.put("Rate_Type_Pricing_Rule__c", "");
    return undefined;
  }
  // Conditions may refer to the total, which can still be empty at this point; they then see 0.
  order[getFieldAPI(TOTAL)] ||= 0;
  const rule = firstApplying(rules, definition, order);
  if (rule) {
    header.put("Rate_Pricing_Rule__c", rule.Rate__c);
    header.put("Rate_Type_Pricing_Rule__c", rule.Rate_Type__c);
  }
  return rule;
}

function getPricingRuleInfo(definition: Definition): PricingRule[] | undefined {
  const rules = definition.rows("CONTRACT_DEFINITION") && definition.rows("CONTRACT_PRICINGRULES");
  return rules?.length ? rules : undefined;
}

/**
 * A missing or empty rate leaves the total alone. With a sum of 50, NTE 30 gives 30, Minimum 100
 * gives 100, and Surcharge 15 gives 65. Where the rate itself is the result, it is returned as the
 * contract has it, which may be text.
 */
function boundedBy(rule: PricingRule | undefined, total: number): unknown {
  if (!rule?.Rate__c) return total;
  const rate = numberIn(rule.Rate__c);
  switch (rule.Rate_Type__c) {
    case "NTE":
      return rate < total ? rule.Rate__c : total;
    case "Minimum":
      return rate > total ? rule.Rate__c : total;
    case "Surcharge":
      return total + rate;
    default: // the total would stay as it was, beside lines with new prices
      throw new Error("The contract's price rule can't be used until the office changes its type");
  }
}
