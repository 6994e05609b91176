import { getOnlyPositiveValue } from "./amounts.ts";
import type { Line } from "./line.ts";
import type { ServiceOffering, Warranty } from "./terms.ts";

interface Kind {
  offering: "Parts" | "Labor" | "Expense" | "Travel";
  warranty: keyof Warranty;
  /** The texts for a line that a contract covers, one that it doesn't cover, and one that a warranty covers. */
  tags: [string, string, string];
}

const kinds = {
  parts: { offering: "Parts", warranty: "Material_Covered__c", tags: ["TAG029", "TAG002", "TAG003"] },
  labour: { offering: "Labor", warranty: "Time_Covered__c", tags: ["TAG004", "TAG005", "TAG006"] },
  expenses: { offering: "Expense", warranty: "Expenses_Covered__c", tags: ["TAG007", "TAG008", "TAG009"] },
  travel: { offering: "Travel", warranty: "Travel_Covered__c", tags: ["TAG010", "TAG011", "TAG012"] },
} satisfies Record<string, Kind>;

/** Sets the percentage of a line that is covered, and notes by what. A contract's offering takes precedence over a warranty. */
export function applyCoverage(line: Line, kind: keyof typeof kinds, offering = line.terms.agreed.offering): void {
  if (!applyServiceOffering(line, kind, offering)) applyWarranty(line, kind);
}

export function applyServiceOffering(line: Line, kind: keyof typeof kinds, offering?: ServiceOffering): boolean {
  if (!offering) {
    const { hasOwnWarranty, warranty } = line.terms;
    if (!hasOwnWarranty || !warranty) $EXPR.Logger.info(line.definition.text("TAG027"));
    return false;
  }
  const [covered, notCovered] = kinds[kind].tags;
  const share = `${kinds[kind].offering}_Discount_${offering.isCovered ? "Covered" : "Not_Covered"}__c` as const;
  line.set("Covered__c", getOnlyPositiveValue(offering[share]));
  line.addLogWorkOrderLine(offering.isCovered ? covered : notCovered);
  return true;
}

export function applyWarranty(line: Line, kind: keyof typeof kinds): boolean {
  const { warranty } = line.terms;
  if (!warranty) {
    $EXPR.Logger.info(line.definition.text("TAG026"));
    return false;
  }
  line.set("Covered__c", getOnlyPositiveValue(warranty[kinds[kind].warranty]));
  line.addLogWorkOrderLine(kinds[kind].tags[2]);
  return true;
}
