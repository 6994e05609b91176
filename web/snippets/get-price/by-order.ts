import type { Definition } from "./definition.ts";
import type { Entitlement } from "./price-line.ts";
import { type Terms, termsOfOrder, underOwnWarranty } from "./terms.ts";
import { processTravelLine } from "./travel.ts";

/** Prices all lines under the contract or warranty of their work order, except those with a warranty of their own. */
export function entitleByOrder(definition: Definition): Entitlement {
  const termsOfType = termsByRecordType(definition);
  const idField = definition.value("KLOR_OFFLINE_MODE") === "TRUE" ? "local_id" : "Id";
  return {
    termsOf(line) {
      const terms = termsOfType(line.get("RecordTypeId"));
      const warranty = definition.rowsOfLine("IBWARRANTY", line.get(idField)).at(-1);
      return warranty ? underOwnWarranty(terms, warranty) : terms;
    },
    priceTravel(line, { isByLine, policy }) {
      if (line.terms.hasOwnWarranty) processTravelLine(line);
      else if (isByLine) processTravelLine(line, policy);
      else line.clear();
    },
  };
}

/** Returns the work order's terms by record type. Lines of the same type share them. */
export function termsByRecordType(definition: Definition): (recordType: unknown) => Terms {
  const known = new Map<unknown, Terms>();
  return (recordType) => {
    if (!known.has(recordType)) known.set(recordType, termsOfOrder(definition, recordType));
    return known.get(recordType)!;
  };
}
