import { integer, key, table, text } from "./table.ts";

/** What the application remembers between its starts, and its own log. */
export const cacheTables = {
  ClientCache: table("device", { key, value: text }),

  /** Read as a whole at the start. One row per pair of name and key. */
  SynchronousCache: table("device", {
    cache_name: text,
    cache_key: text,
    cache_value: text,
    /** 1 when the value is JSON. */
    is_object: integer,
  }),

  /** Records that were fetched on demand. */
  ClientDataOnDemand: table("device", { Id: key, last_modified_date: text }),

  /** Package events refer to their record by an id of 15 or of 18 characters. `Id` is empty in rows from the first sync. */
  TarvonelEventIdMapping: table("device", { Id: text, originalId: text, mappedId: text }),

  SFUsageData: table("device", { key, value: text }),
  ErrorLog: table("device", { key, value: text }),

  /** Created by the first message that is logged to it. */
  UserLog: table("never", { source: text, level: text, text, json: text, created_at: text }),
};
