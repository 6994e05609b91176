import { termsByRecordType } from "./by-order.ts";
import type { Definition } from "./definition.ts";
import type { Fields } from "./fields.ts";
import type { Entitlement } from "./price-line.ts";
import { termsOfServicedProduct, underOwnWarranty } from "./terms.ts";
import { processTravelLine } from "./travel.ts";

/**
 * Prices lines that belong to a serviced product under that product's own contract or warranty, and others under the
 * work order's.
 */
export function entitleByServicedProduct(definition: Definition): Entitlement {
  const termsOfType = termsByRecordType(definition);
  const entitledBy = (key: "LINESCONTRACTENTITLED" | "LINEWARRANTYENTITLED") => {
    const products = new Map<unknown, string>(definition.pairs(key).map((pair) => [pair.key, pair.value]));
    return (line: Fields) => products.get(line.get("Work_Detail__c")) === "true";
  };
  const hasContract = entitledBy("LINESCONTRACTENTITLED");
  const hasWarranty = entitledBy("LINEWARRANTYENTITLED");
  // if only one product was found to be covered, its coverage doesn't apply to the others
  const products = new Set<unknown>(definition.pairs("LINESCONTRACTENTITLED").map(({ key }) => key));
  const { onlyCoveredProduct } = definition;
  const isOfAnother = (product: unknown) =>
    onlyCoveredProduct && product !== onlyCoveredProduct && products.has(product);
  return {
    termsOf(line) {
      const ofOrder = termsOfType(line.get("RecordTypeId"));
      const lineId = line.get("Id");
      const terms = isOfAnother(line.get("Work_Detail__c"))
        ? { standard: ofOrder.standard, agreed: termsOfServicedProduct(definition, lineId), hasOwnWarranty: false }
        : ofOrder;
      const isUnderContract = hasContract(line);
      if (!isUnderContract && !hasWarranty(line)) return terms;
      const warranty = definition.rowsOfLine("IBWARRANTY", lineId).at(-1) ?? terms.warranty;
      if (!isUnderContract) return underOwnWarranty(terms, warranty);
      const hours = definition.rowsOfLine("LINECONTRACTDEFINITION", lineId)[0];
      // only the work order's own contract comes with details of what it covers
      if (hours && hours.Id === ofOrder.hours?.Id) return { ...ofOrder, warranty };
      return { ...terms, agreed: termsOfServicedProduct(definition, lineId), hours, warranty };
    },
    priceTravel(line, { isByLine, policy }) {
      const isEntitled = hasContract(line) || hasWarranty(line);
      if (isByLine) processTravelLine(line, isEntitled ? undefined : policy);
      else if (!isEntitled && policy?.Unit__c === "Flat Rate") processTravelLine(line, policy);
      else line.clear();
    },
  };
}
