/** What the card is made of. */
export * from "./widgets/contact-box.ts";
export * from "./widgets/date-box.ts";
export * from "./widgets/location-box.ts";
export * from "./widgets/location-event-box.ts";
