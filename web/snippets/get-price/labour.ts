import { numberIn } from "./amounts.ts";
import { applyCoverage } from "./coverage.ts";
import type { RowOf } from "./definition.ts";
import { billedHours } from "./durations.ts";
import { get15CharId } from "./ids.ts";
import type { Line } from "./line.ts";
import { applyPartDiscount, getUnitPriceForPart } from "./parts.ts";

/** Prices work at the rate of the contract or of a price book, less what a contract or warranty covers: see coverage.ts. */
export function processLaborLine(line: Line): void {
  const activity = line.get("Activity_Type__c");
  const isPricedAsPart = line.definition.setting("WORD005_SET019") === "Product price book";
  const price = isPricedAsPart ? getPriceForLaborAsParts(line) : getUnitPriceForLabor(line, activity);
  if (!price) {
    line.leaveUnpriced();
    line.addLogWorkOrderLine("TAG025", activity);
    return;
  }
  line.set("Covered__c", 0);
  applyCoverage(line, "labour");
  line.addLogWorkOrderLine(price.tag);

  const rate = price.regularRate || 0;
  const isHourly = price.rateType === "Per Hour";
  const quantity = isHourly ? hoursOf(line, price.minimumUnit) : 1;
  line.unitPrice = rate;
  line.set("Billable_Quantity__c", quantity);
  line.bill(Number(quantity) * numberIn(rate), line.get("Discount__c"));
  line.set("Applied_Rate_Type__c", price.rateType);
}

function hoursOf(line: Line, minimum: unknown): string {
  const { hours } = line.terms;
  return billedHours(line.minutes, {
    rounding: hours?.Labor_Rounding_Type__c,
    step: hours?.Round_Labor_To_Nearest__c,
    minimum: minimum || hours?.Minimum_Labor__c,
  });
}

interface LaborPrice {
  /** The tag of the text that says where the price comes from. */
  tag: string;
  /** "Per Hour"; anything else is charged once. */
  rateType: string;
  regularRate: unknown;
  /** In minutes. */
  minimumUnit?: unknown;
}

function getPriceForLaborAsParts(line: Line): LaborPrice | undefined {
  const price = getUnitPriceForPart(line);
  if (!price) return undefined;
  if (!line.terms.hasOwnWarranty) applyPartDiscount(line, price);
  return { tag: price.tag, rateType: "Per Hour", regularRate: price.value };
}

/** Returns the contract's special rate, or else the one in its price book, or else the one in the standard price book. */
function getUnitPriceForLabor(line: Line, activity: unknown): LaborPrice | undefined {
  const { agreed, standard } = line.terms;
  const special = choosePricing(line, activity, "TAG017", agreed.specialLabour);
  if (special) line.addLogWorkOrderLine("TAG028", activity);
  return (
    special ??
    choosePricing(line, activity, "TAG018", agreed.books.labour) ??
    choosePricing(line, activity, "TAG019", standard.labour)
  );
}

type Rate = Omit<RowOf<"LABORPRICING">, "Name" | "Price_Book__c"> & { Minimum_Labor__c?: unknown };

/** Chooses the first rate for the line's product, or else the last general one. */
function choosePricing(line: Line, activity: unknown, tag: string, rates: Rate[]): LaborPrice | undefined {
  const fitting = rates
    .filter(({ Activity_Type__c }) => Activity_Type__c === activity)
    .map((rate) => ({ rate, fit: fitOf(rate, line) }))
    .filter(({ fit }) => fit !== "none");
  const { rate } = fitting.find(({ fit }) => fit === "exact") ?? fitting.at(-1) ?? {};
  return rate && { tag, rateType: rate.Unit__c, regularRate: rate.Regular_Rate__c, minimumUnit: rate.Minimum_Labor__c };
}

function fitOf(rate: Rate, line: Line): "exact" | "general" | "none" {
  const orderProduct = line.order.find("Product__c");
  const productId = line.get("Product__c") || orderProduct?.value;
  if (!rate.Activity_Product__c || !productId) return productId || orderProduct ? "general" : "exact";
  const product = line.definition.product(productId);
  if (!product) return "none";
  const { Product_Line__c: productLine, Family: family } = product;
  const fits =
    get15CharId(rate.Product__c) === get15CharId(productId) ||
    (productLine && rate.Product_Line__c === productLine) ||
    (family && rate.Product_Family__c === family);
  return fits ? "exact" : "none";
}
