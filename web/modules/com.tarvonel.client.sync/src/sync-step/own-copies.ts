import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { wordsIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/compare-rows";
import { toStoredValues } from "../sqlschema.ts";
import { describeOf, readIds, type SyncRecord } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { ensureObjectTable, isTableInDatabase } from "./tables.ts";

/**
 * Leaves out the server's copies of new records whose new ids haven't arrived here: such a record would be on the device
 * twice, and a technician who deletes one of the two would lose both. The copy is downloaded once the new id has arrived.
 */
export async function withoutOwnCopies(step: SyncStep, object: string, records: SyncRecord[]): Promise<SyncRecord[]> {
  const user = step._getUserId();
  const own = records.filter(({ CreatedById }) => user && CreatedById === user);
  if (own.length === 0 || !isTableInDatabase(object)) return records;
  const unheard = await runSql<SyncRecord>(
    step,
    sql`SELECT record.*, log.old_values AS __before, later.old_values AS __meanwhile FROM ClientSyncLog AS log
      JOIN ${sqlName(object)} AS record USING (Id) LEFT JOIN ClientSuccSyncLog AS later USING (Id)
      WHERE log.operation = 'insert' AND log.sent = 'true'`,
  );
  if (unheard.length === 0) return records;
  const query = sql`SELECT Id FROM ${sqlName(object)} WHERE Id IN (${own.map(({ Id }) => String(Id))})`;
  const here = new Set(await readIds(step, query));
  await ensureObjectTable(step, object); // loads the object's fields, in case nothing has needed them since the start
  const { fields = [] } = (await describeOf(step, object)) ?? {};
  const sentFields = fields.filter((field) => field["createable"]).map(({ name }) => name);
  const copies = own.filter((record) => {
    const stored = toStoredValues(object, { ...record });
    return !here.has(String(record["Id"])) && unheard.some((row) => isMadeOf(stored, row, sentFields));
  });
  return records.filter((record) => !copies.includes(record));
}

/**
 * Whether the server has created the record from this row. Others may have filled in empty fields, and the technician may have
 * typed more since.
 */
function isMadeOf(record: SyncRecord, row: SyncRecord, fields: readonly string[]): boolean {
  const earlier = [row["__before"], row["__meanwhile"]].map((text) => KLOR.toObject<SyncRecord>(text || "{}"));
  const valuesOf = (field: string) =>
    [row, ...earlier].filter((version) => field in version).map((version) => wordsIn(version[field]));
  const filled = fields.filter((field) => field in row && !valuesOf(field).includes(""));
  return filled.length > 0 && filled.every((field) => valuesOf(field).includes(wordsIn(record[field])));
}
