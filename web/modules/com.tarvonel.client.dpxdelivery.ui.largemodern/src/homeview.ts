/** Views for reading a record: its page, one of its lines, a long text. */
export * from "./homeview/home-view.ts";
export * from "./homeview/line-details-view.ts";
export * from "./homeview/text-view.ts";
