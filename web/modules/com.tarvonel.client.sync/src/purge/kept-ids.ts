import { sqlLiteral } from "#lib/utils/sql-literal";
import { SQLSchema } from "../sqlschema.ts";
import { batchesOf } from "../syncevent/record-writes.ts";
import type { SyncEvent } from "../syncevent.ts";
import { readRows } from "../upload/read-rows.ts";

const TABLE = "TEMP__NotPurgeIds";

export const KEPT_IDS = `SELECT Id FROM ${TABLE}`;

/**
 * Puts the ids that the server still lists of one object where statements can compare with them; there may be thousands.
 * Answers whether all are there.
 */
export async function fillKeptIds(step: SyncEvent, objectName: string): Promise<boolean> {
  const ids = Object.keys((step._getState("DO_NOT_PURGE_IDS") as KeptIds | undefined)?.[objectName] ?? {});
  const statements = [
    `DROP TABLE IF EXISTS ${TABLE}`,
    SQLSchema.getCreateQuery("InstallBaseLock", TABLE),
    ...batchesOf(ids).map((batch) => {
      const rows = batch.map((id) => `(${sqlLiteral(id)})`);
      return `INSERT OR IGNORE INTO ${TABLE} (Id) VALUES ${rows.join(", ")}`;
    }),
  ];
  return Boolean(await readRows(step, { queryArray: statements, doRollBack: true }));
}

export async function dropKeptIds(step: SyncEvent): Promise<void> {
  await step._initSQLServiceRequest({ query: `DROP TABLE IF EXISTS ${TABLE}` });
}

/** By object and id. */
type KeptIds = Record<string, Record<string, true>>;
