/** Ids of records, and of those that they belong to, of which the technician has something that the server lacks. */
export const PENDING_IDS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"]
  .flatMap((table) => ["Id", "parent_id"].map((column) => `SELECT ${column} FROM ${table} WHERE ${column} <> ''`))
  .join(" UNION ");

/** The record was made on the device. */
export const IS_LOCAL = "(Id LIKE 'local\\_%' ESCAPE '\\' OR Id LIKE '%\\_local\\_%' ESCAPE '\\')";
