import { getOnlyPositiveValue, numberIn, threeDecimals } from "./amounts.ts";
import { applyCoverage } from "./coverage.ts";
import type { RowOf } from "./definition.ts";
import type { Line } from "./line.ts";
import type { ServiceOffering } from "./terms.ts";

export function processPartLine(line: Line): void {
  const price = getUnitPriceForPart(line);
  if (!price) {
    line.leaveUnpriced();
    line.addLogWorkOrderLine("TAG024");
    return;
  }
  if (!line.terms.hasOwnWarranty) applyPartDiscount(line, price);
  line.set("Covered__c", 0);
  applyCoverage(line, "parts", getPartCustomCoverage(line));
  line.addLogWorkOrderLine(price.tag);

  const quantity = threeDecimals(line.quantity);
  const unitPrice = getOnlyPositiveValue(price.value);
  line.unitPrice = unitPrice;
  line.set("Billable_Quantity__c", quantity);
  line.bill(Number(quantity) * numberIn(unitPrice), line.get("Discount__c"));
}

export interface PartPrice {
  value: unknown;
  /** The tag of the text that says where the price comes from. */
  tag: "TAG013" | "TAG014" | "TAG015";
}

/** Returns the contract's special price, or else the one in its price book, or else the one in the standard price book. */
export function getUnitPriceForPart(line: Line): PartPrice | undefined {
  const { agreed, standard } = line.terms;
  const { value: product, value1: name } = line.find("Product__c") ?? {};
  if (!product) return undefined;
  const special = agreed.specialParts.find(({ Product__c }) => Product__c === product);
  if (special) {
    line.addLogWorkOrderLine("TAG030", `${name ?? ""}.`);
    return { value: special.Price_Per_Unit__c, tag: "TAG013" };
  }
  const isPart = ({ Product2Id }: RowOf<"PARTSPRICING">) => Product2Id === product;
  const inBook = agreed.books.parts.find(isPart);
  if (inBook) return { value: inBook.UnitPrice, tag: "TAG014" };
  const usual = standard.parts.find(isPart);
  return usual && { value: usual.UnitPrice, tag: "TAG015" };
}

/** A contract gives discounts on price books, not on its special prices. */
export function applyPartDiscount(line: Line, { tag }: PartPrice): void {
  const discount = tag === "TAG013" ? 0 : getOnlyPositiveValue(getPartDiscount(line));
  if (numberIn(discount) > 0) line.addLogWorkOrderLine("TAG016");
  line.set("Discount__c", discount);
}

/** Returns the first discount that fits, even if a later one is for this very product. */
function getPartDiscount(line: Line): unknown {
  const product = line.definition.product(line.get("Product__c"));
  if (!product) return undefined;
  const { Id, Product_Line__c: productLine, Family: family } = product;
  return line.terms.agreed.partDiscounts.find(
    (row) =>
      row.Product__c === Id ||
      (productLine && row.Product_Line__c === productLine) ||
      (family && row.Product_Family__c === family),
  )?.Discount_Percentage__c;
}

function getPartCustomCoverage(line: Line): ServiceOffering | undefined {
  const product = line.definition.product(line.get("Product__c"));
  return (
    product &&
    line.terms.agreed.customCoverages?.find(
      ({ Product_Type__c }) => (Product_Type__c || "") === (product.Product_Type__c || ""),
    )
  );
}
