/** A record's home page, as far as tablets and phones have it in common. */
export * from "./home/line-details.ts";
export * from "./home/record-home.ts";
export * from "./home/summary-cards.ts";
export * from "./home/wizard-steps.ts";
