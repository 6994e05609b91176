/**
 * What formulas have found when a record was saved. They see only what the device has: the data sync looks here whether
 * there is anything to decide where others have found something else, and what to compute anew once others' lines have come.
 */
import { sqlLiteral } from "#lib/utils/sql-literal";
import { deleteFromDBCache, writeObjectToDBCache } from "../cache/table-cache.ts";
import { execQuery } from "../query.ts";
import type { Change } from "./change.ts";
import { BOTH_LOGS } from "./logged-rows.ts";

export interface ComputedFields {
  recordId: string;
  /** The process whose page has saved the record last. */
  processId: string;
  /** Of the record itself, not of its lines. */
  values: Record<string, unknown>;
  /** By field: the ids of the lines that a formula has filled there, whatever had been typed. */
  lines?: Record<string, string[]>;
  /** Another page has saved something else of the record since, and perhaps completed it. */
  isEarlier?: boolean;
}

/** Begins the keys, which end with the record's id. */
export const COMPUTED_FIELDS = "COMPUTED_FIELDS.";

/** After each save. A page without formulas may have `changed` their fields: then these have been typed. */
export async function noteComputedFields(
  { recordId, ...found }: Partial<ComputedFields>,
  changed?: readonly Change[],
): Promise<void> {
  if (found.values) return void (await writeObjectToDBCache(COMPUTED_FIELDS + recordId, { recordId, ...found }));
  const stored = changed ? await readComputedFields().catch(() => []) : []; // nobody waits for this
  const known = stored.find((computed) => computed.recordId === recordId);
  const isTyped = ({ Id, newValues }: Change) => {
    const computed = (Id === recordId ? known?.values : known?.lines) ?? {};
    return !newValues || Object.keys(newValues).some((field) => field !== "Id" && field in computed);
  };
  if (!known || changed?.some(isTyped)) await deleteFromDBCache(COMPUTED_FIELDS + recordId);
  else await writeObjectToDBCache(COMPUTED_FIELDS + recordId, { ...known, isEarlier: true });
}

export async function readComputedFields(): Promise<ComputedFields[]> {
  const query = `SELECT value FROM ClientCache WHERE key LIKE '${COMPUTED_FIELDS}%'`;
  return (await execQuery<{ value: string }>({ query })).map(({ value }) => JSON.parse(value));
}

/**
 * Only while something of the record or its lines waits for the server, or for a decision, more may come of it. Nothing tells
 * any more whose line a deleted one was, but it may come back.
 */
export async function forgetSentFields(except: readonly string[]): Promise<void> {
  const waiting = `SELECT Id FROM ${BOTH_LOGS} UNION SELECT coalesce(parent_id, '') FROM ${BOTH_LOGS}`;
  const recordId = `substr(key, ${COMPUTED_FIELDS.length + 1})`;
  await execQuery({
    query: `DELETE FROM ClientCache
      WHERE key LIKE '${COMPUTED_FIELDS}%' AND ${recordId} NOT IN (${waiting}) AND ${recordId} NOT IN (${sqlLiteral(except)})
        AND NOT EXISTS (SELECT 1 FROM ${BOTH_LOGS} WHERE operation = 'delete')`,
  });
}
