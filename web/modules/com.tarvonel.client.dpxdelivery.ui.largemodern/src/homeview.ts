/** Looking at a record: its page, one of its lines, a long text. */
export * from "./homeview/home-view.ts";
