/**
 * The values that formulas computed when a record was saved. Formulas only see the data on the device, so the data sync
 * has to know their results: if the server has another value, nobody needs to decide about that, and the value is
 * computed again once others' lines have arrived.
 */
import { sql } from "#lib/utils/sql";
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
  /** By field: the ids of the lines in which a formula has filled it, whatever had been typed. */
  lines?: Record<string, string[]>;
  /** Another page has since saved other values of the record, and perhaps completed it. */
  isEarlier?: boolean;
}

/** The prefix of the cache keys, which end with the record's id. */
export const COMPUTED_FIELDS = "COMPUTED_FIELDS.";

/** Called after each save. If a page without formulas has `changed` these fields, their values count as typed. */
export async function noteComputedFields(
  { recordId, ...found }: Partial<ComputedFields>,
  changed?: readonly Change[],
): Promise<void> {
  if (found.values) return void (await writeObjectToDBCache(COMPUTED_FIELDS + recordId, { recordId, ...found }));
  const stored = changed ? await readComputedFields().catch(() => []) : []; // no save waits for this
  const known = stored.find((computed) => computed.recordId === recordId);
  const isTyped = ({ Id, newValues }: Change) => {
    const computed = (Id === recordId ? known?.values : known?.lines) ?? {};
    return !newValues || Object.keys(newValues).some((field) => field !== "Id" && field in computed);
  };
  if (!known || changed?.some(isTyped)) await deleteFromDBCache(COMPUTED_FIELDS + recordId);
  else await writeObjectToDBCache(COMPUTED_FIELDS + recordId, { ...known, isEarlier: true });
}

export async function readComputedFields(): Promise<ComputedFields[]> {
  const query = sql`SELECT value FROM ClientCache WHERE key LIKE ${`${COMPUTED_FIELDS}%`}`;
  return (await execQuery<{ value: string }>({ query })).map(({ value }) => JSON.parse(value));
}

/**
 * Forgets the computed values of records once neither they nor their lines have changes waiting. While any deletion
 * waits, all values are kept: a deleted line may come back, and its record is then unknown.
 */
export async function forgetSentFields(except: readonly string[]): Promise<void> {
  const waiting = sql`SELECT Id FROM ${BOTH_LOGS} UNION SELECT coalesce(parent_id, '') FROM ${BOTH_LOGS}`;
  const recordId = sql`substr(key, ${COMPUTED_FIELDS.length + 1})`;
  await execQuery({
    query: sql`DELETE FROM ClientCache
      WHERE key LIKE ${`${COMPUTED_FIELDS}%`} AND ${recordId} NOT IN (${waiting}) AND ${recordId} NOT IN (${except})
        AND NOT EXISTS (SELECT 1 FROM ${BOTH_LOGS} WHERE operation = 'delete')`,
  });
}
