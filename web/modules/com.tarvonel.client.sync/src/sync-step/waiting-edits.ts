/** Statements that keep the technician's unsent edits on top of records that come from the server. */
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { SQLSchema } from "../sqlschema.ts";

/**
 * How long to wait for a save in progress. It takes a few milliseconds. After half of the attempts it counts as interrupted,
 * and is finished here.
 */
const SAVING_TIME = 20;
const ATTEMPTS = 50;

const LOGS = ["ClientSyncLog", "ClientSuccSyncLog"];

/** Selects the records that the technician has to decide about. */
export const DISPUTED = sql`SELECT Id FROM ClientSyncConflict WHERE operation = 'update' AND error_type = 'conflict'`;

/**
 * Selects the records that downloads leave as they are: those that the technician has deleted, or whose edit replaces the
 * server's record as a whole; those that the technician has to decide about; those that are being saved at this moment; and
 * those that a laptop's explorer has changed and will send itself.
 */
export const STAYING = joined(
  [
    ...LOGS.map(
      (log) => sql`SELECT Id FROM ${sqlName(log)}
        WHERE operation = 'delete' OR (operation = 'update' AND coalesce(new_values, '') = '')`,
    ),
    DISPUTED,
    sql`SELECT Id FROM ClientWriteIntent`,
    sql`SELECT Id FROM InstallBaseLock`,
  ],
  " UNION ",
);

/**
 * Writes the values that wait in the logs over those of the records. The second log comes last, since its edits are later.
 * Until the edits have been merged with the server's values, such a record has no date: if the power fails before that, the
 * next sync fetches it again.
 */
export function editsOver(objectName: string, ids: readonly string[]): Sql[] {
  const table = sqlName(objectName);
  const columns = Object.keys(SQLSchema.getTableSchema(objectName).fields).filter((column) => column !== "Id");
  const assignments = columns.map((column) => {
    if (column === "LastModifiedDate") return sql`LastModifiedDate = ''`;
    const value = sql`json_extract(log.new_values, ${`$."${column}"`})`;
    return sql`${sqlName(column)} = ifnull(${value}, ${table}.${sqlName(column)})`;
  });
  return LOGS.map(
    (log) => sql`UPDATE ${table} SET ${assignments}
      FROM (SELECT Id, new_values FROM ${sqlName(log)} WHERE new_values <> '' AND Id IN (${ids})) AS log
      WHERE ${table}.Id = log.Id AND log.Id NOT IN (${STAYING})`,
  );
}

/** Selects the records whose save hasn't reached the log yet. */
export function beingSaved(ids: readonly string[]): Sql {
  return sql`SELECT DISTINCT Id FROM ClientWriteIntent WHERE Id IN (${ids})`;
}

/**
 * Writes records, but those that are being saved only once the save has reached the log. `write` leaves these as they are, and
 * returns them.
 */
export async function writeOnceSaved(
  ids: readonly string[],
  write: (ids: readonly string[]) => PromiseLike<{ Id: string }[]>,
): Promise<void> {
  let left = ids;
  for (let attempt = 1; left.length > 0; attempt++) {
    left = (await write(left)).map(({ Id }) => Id);
    if (left.length === 0) return;
    if (attempt === ATTEMPTS) throw new Error(`Records that are never saved to the end: ${left.join(", ")}`);
    await new Promise((pass) => setTimeout(pass, SAVING_TIME));
    if (attempt > ATTEMPTS / 2) await SyncData.logInterruptedWrites();
  }
}
