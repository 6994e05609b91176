import { withoutRoundingErrors } from "#lib/utils/without-rounding-errors";
import type { Pair } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { getBillableLinePrice, numberIn } from "./amounts.ts";
import type { Definition } from "./definition.ts";
import { getDuration } from "./durations.ts";
import { Fields } from "./fields.ts";
import type { Terms } from "./terms.ts";

/** Estimates and actual usage have separate fields. */
export const countedFields: Record<string, { quantity: string; unitPrice: string }> = {
  Estimate: { quantity: "Estimated_Quantity2__c", unitPrice: "Estimated_Price2__c" },
  "Usage/Consumption": { quantity: "Actual_Quantity2__c", unitPrice: "Actual_Price2__c" },
};

/** A line of the work order while it is priced. */
export class Line extends Fields {
  /** What the line adds to the price of the work order. */
  price = 0;
  readonly isBillable = this.isSet("Is_Billable__c");
  readonly terms: Terms;

  constructor(
    pairs: Pair[],
    private readonly names: { quantity: string; unitPrice: string },
    readonly definition: Definition,
    /** The fields of its work order. */
    readonly order: Fields,
    termsOf: (line: Fields) => Terms,
  ) {
    super(pairs);
    this.terms = termsOf(this);
  }

  get quantity(): number {
    return numberIn(this.get(this.names.quantity));
  }

  get unitPrice(): unknown {
    return this.get(this.names.unitPrice);
  }

  /** The price is in the work order's currency, which the office may have changed since the line was created. */
  set unitPrice(value: unknown) {
    this.set(this.names.unitPrice, value);
    const currency = this.order.get("CurrencyIsoCode");
    if (currency) this.show("CurrencyIsoCode", currency);
  }

  /**
   * Without a start and an end, the quantity is in hours. 4.1 hours must be exactly 246 minutes, or a contract that
   * rounds down would bill less.
   */
  get minutes(): number {
    return getDuration(this) ?? withoutRoundingErrors(this.quantity * 60);
  }

  /** Adds a text that tells the technician how the price was worked out. */
  addLogWorkOrderLine(tag: string, more: unknown = ""): void {
    const text = `${this.definition.text(tag)}${more ?? ""}`;
    this.show("Billing_Information__c", `${this.get("Billing_Information__c") ?? ""}${text}`);
    $EXPR.Logger.info(text);
  }

  /** Charges the amount less the discount, if there is one, and less what is covered. */
  bill(amount: number, discount?: unknown): void {
    this.charge(getBillableLinePrice(amount, discount, this.get("Covered__c")));
  }

  charge(price: string | number): void {
    this.set("Billable_Line_Price__c", price);
    if (this.isBillable) this.price = Number(price);
  }

  clear(): void {
    this.set(this.names.unitPrice, 0);
    this.leaveUnpriced();
  }

  /** Keeps the unit price: the technician may have typed it, and it stands nowhere else. */
  leaveUnpriced(): void {
    for (const name of ["Billable_Line_Price__c", "Covered__c", "Billable_Quantity__c"]) this.set(name, 0);
  }
}
