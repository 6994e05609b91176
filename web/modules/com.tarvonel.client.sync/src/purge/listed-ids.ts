import { sqlLiteral } from "#lib/utils/sql-literal";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import { SQLSchema } from "../sqlschema.ts";
import type { SyncStep } from "../sync-step.ts";

const TABLE = "TEMP__NotPurgeIds";

/** The ids that the server still lists, for the statements of `deleteBesidesListed`. */
export const LISTED_IDS = `SELECT Id FROM ${TABLE}`;

/**
 * Runs deletions that compare with the ids that the server still lists of one object; there may be thousands. Ids and
 * deletions go as one, so that none ever meets an incomplete list, or that of another object.
 */
export async function deleteBesidesListed(step: SyncStep, objectName: string, deletions: string[]): Promise<void> {
  const ids = Object.keys(step._getState("DO_NOT_PURGE_IDS")?.[objectName] ?? {});
  const drop = `DROP TABLE IF EXISTS ${TABLE}`;
  const inserts = batchesOf(ids).map((batch) => {
    const rows = batch.map((id) => `(${sqlLiteral(wholeId(id))})`);
    return `INSERT OR IGNORE INTO ${TABLE} (Id) VALUES ${rows.join(", ")}`;
  });
  const create = SQLSchema.getCreateQuery("InstallBaseLock", TABLE);
  await step._initSQLServiceRequest({ queryArray: [drop, create, ...inserts, ...deletions, drop], doRollBack: true });
}
