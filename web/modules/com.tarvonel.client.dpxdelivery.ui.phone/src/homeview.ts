/** Views for reading a record: its page, its lines, a long text. */
export * from "./homeview/delivery-sections.ts";
export * from "./homeview/home-view.ts";
export * from "./homeview/line-details-view.ts";
export * from "./homeview/line-item-list-view.ts";
export * from "./homeview/text-view.ts";
