import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import { SQLSchema } from "../sqlschema.ts";
import { trySql } from "../sync-step/device-requests.ts";
import type { SyncStep } from "../sync-step.ts";

const TABLE = "TEMP__NotPurgeIds";

/** The ids that the server still lists, for the statements of `deleteBesidesListed`. */
export const LISTED_IDS = sql`SELECT Id FROM ${sqlName(TABLE)}`;

/**
 * Runs deletions that spare the records of one object that the server still lists; there may be thousands. The list and the
 * deletions go in one transaction, so that no deletion ever sees an incomplete list, or that of another object.
 */
export async function deleteBesidesListed(step: SyncStep, objectName: string, deletions: Sql[]): Promise<void> {
  const ids = Object.keys(step._getState("DO_NOT_PURGE_IDS")?.[objectName] ?? {});
  const drop = sql`DROP TABLE IF EXISTS ${sqlName(TABLE)}`;
  const inserts = batchesOf(ids).map((batch) => {
    const rows = batch.map((id) => sql`(${wholeId(id)})`);
    return sql`INSERT OR IGNORE INTO ${sqlName(TABLE)} (Id) VALUES ${rows}`;
  });
  const create = SQLSchema.getCreateQuery("InstallBaseLock", TABLE);
  await trySql(step, { queryArray: [drop, create, ...inserts, ...deletions, drop], doRollBack: true });
}
