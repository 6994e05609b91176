/** Selects the ids of all records for which the device holds work that the server has never received. */
export const UNSENT_IDS_OF_APPLICATION = [
  "ClientSyncLog",
  "ClientSuccSyncLog",
  "ClientSyncLogTransient",
  "ClientWriteIntent",
]
  .map((table) => `SELECT Id FROM ${table}`)
  .join(" UNION ");
