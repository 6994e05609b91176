/** Reads conversations from the org: package "com.tarvonel.client.offline.sal.model.sfchatterfeedutils". */
export * from "./sfchatterfeedutils/feed-info-parser.ts";
export type * from "./sfchatterfeedutils/feeds.ts";
