import { termsByRecordType } from "./by-order.ts";
import type { Definition } from "./definition.ts";
import type { Fields } from "./fields.ts";
import type { Entitlement } from "./price-line.ts";
import { termsOfServicedProduct, underOwnWarranty } from "./terms.ts";
import { processTravelLine } from "./travel.ts";

/** Lines that belong to a serviced product go by its own contract or warranty, the others by those of the work order. */
export function entitleByServicedProduct(definition: Definition): Entitlement {
  const termsOfType = termsByRecordType(definition);
  const entitledBy = (key: "LINESCONTRACTENTITLED" | "LINEWARRANTYENTITLED") => {
    const products = new Map<unknown, string>(definition.pairs(key).map((pair) => [pair.key, pair.value]));
    return (line: Fields) => products.get(line.get("Work_Detail__c")) === "true";
  };
  const hasContract = entitledBy("LINESCONTRACTENTITLED");
  const hasWarranty = entitledBy("LINEWARRANTYENTITLED");
  // where one product alone was found to be covered, the others have no share in that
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
      // only of the work order's own contract it is known what it takes over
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
