import type { DocumentRecord } from "../dpxopdocdeliveryoperations/requests.ts";
import { getFromRecordNameTable } from "../utils/data/reading/record-names.ts";
import { getNameField, isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import type { Reference } from "./alias-plan.ts";

type Related = Partial<DocumentRecord>;

/**
 * Adds the records that each record refers to, as members of it. Each of them is read only once, with one query per
 * table. If a record isn't on the device, an empty one takes its place.
 */
export async function attachRelated(records: readonly Related[], references: readonly Reference[]): Promise<void> {
  const found = await readRelated(records, references);
  for (const { field, member } of references) {
    // two fields may refer to the same record but show different details of it, so each gets a copy
    const own = new Map(found.map((record) => [currentIdOf(record.Id), { ...record }]));
    for (const record of records) record[member] = own.get(currentIdOf(record[field] as string)) ?? {};
  }
  for (const { member, references: further } of references) {
    const related = new Set(records.map((record) => record[member] as Related));
    if (further.length > 0) await attachRelated([...related], further);
  }
}

async function readRelated(records: readonly Related[], references: readonly Reference[]): Promise<DocumentRecord[]> {
  const tables = [...new Set(references.map(({ table }) => table))];
  const found = tables.map((table) => {
    const own = references.filter((reference) => reference.table === table);
    const ids = new Set(own.flatMap(({ field }) => records.map((record) => record[field])).filter(Boolean));
    return readRecords(table, [...ids] as string[], [...new Set(own.flatMap(({ columns }) => columns))]);
  });
  return (await Promise.all(found)).flat();
}

/** Reads records, or only their names if they aren't on the device but the server has sent the names. */
async function readRecords(table: string, Id: string[], columns: string[]): Promise<DocumentRecord[]> {
  if (Id.length === 0) return [];
  // reads all columns, since there are none for fields that the technician may not see
  const query = selectFrom<string>(table, { Id: Id.flatMap(allIdsOf) });
  const rows = isTableInDatabase(table) ? await execQuery<DocumentRecord>({ query }) : [];
  const found = new Set(rows.flatMap((row) => allIdsOf(row.Id)));
  const nameField = getNameField(table);
  const missing = columns.includes(nameField) ? Id.filter((id) => !found.has(id)) : [];
  const names = (await getFromRecordNameTable(missing)).map(({ Id, Name }) => ({ Id, [nameField]: Name }));
  return [...rows, ...names].map((row) => only({ ...row }, columns));
}

/** Returns the row with only the given columns, as far as it has them. */
export function only(row: DocumentRecord, columns: readonly string[]): DocumentRecord {
  const kept = columns.filter((column) => column in row).map((column) => [column, row[column]]);
  return Object.fromEntries(kept) as DocumentRecord;
}
