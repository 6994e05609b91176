/** Selects the ids of all records of which the device holds work of the technician that the server has never got. */
export const UNSENT_IDS_OF_APPLICATION = [
  "ClientSyncLog",
  "ClientSuccSyncLog",
  "ClientSyncLogTransient",
  "ClientWriteIntent",
]
  .map((table) => `SELECT Id FROM ${table}`)
  .join(" UNION ");
