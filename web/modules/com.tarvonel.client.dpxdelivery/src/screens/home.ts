/** Looking at a record: what its home is on tablets and phones. */
export * from "./home/line-details.ts";
export * from "./home/record-home.ts";
export * from "./home/summary-cards.ts";
export * from "./home/wizard-steps.ts";
