import { joined, sql, sqlName } from "#lib/utils/sql";

/** Selects the ids of all records for which the device holds work that the server has never received. */
export const UNSENT_IDS_OF_APPLICATION = joined(
  ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncLogTransient", "ClientWriteIntent"].map(
    (table) => sql`SELECT Id FROM ${sqlName(table)}`,
  ),
  " UNION ",
);
