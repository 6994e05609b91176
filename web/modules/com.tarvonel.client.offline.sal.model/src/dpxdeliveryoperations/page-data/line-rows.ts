import { withFallback } from "#lib/utils";
import type { StoredRow } from "../../utils/data/compare-rows.ts";
import { referenceTo } from "../../utils/data/read-record.ts";
import { type ReferenceColumn, referenceColumns } from "../../utils/data/reading-statement.ts";
import { getFromRecordNameTable } from "../../utils/data/record-names.ts";
import type { DescribedField } from "../../utils/meta-data/describes.ts";
import { execQuery } from "../../utils/query.ts";

export interface LineRow {
  /** As the table holds it. */
  stored: StoredRow;
  /** As pages hold it: nothing is an empty text, and references have names. With the table among the attributes. */
  values: Record<string, unknown>;
}

/** Runs a statement that joins what the lines refer to. Names that it can't find are looked up all at once. */
export async function readLineRows(
  query: string,
  table: string,
  fields: readonly DescribedField[],
): Promise<LineRow[]> {
  const rows = await execQuery<StoredRow>({ query });
  const references = referenceColumns(fields);
  const names = await readMissingNames(rows, references);
  const joined = new Set(references.map(({ column }) => column));
  const columns = Object.keys(rows[0] ?? {}).filter((column) => !joined.has(column));
  return rows.map((row) => {
    const [stored, values]: [StoredRow, LineRow["values"]] = [{}, { attributes: { type: table } }];
    for (const column of columns) {
      stored[column] = row[column]!;
      values[column] = row[column] ?? "";
    }
    for (const { field, column } of references) {
      const id = row[field.name];
      // a blank tells an id that has no name from one that is still to be looked up
      values[field.name] = referenceTo(field.name, id, row[column], names.get(id) || (id && `${id} `));
    }
    return { stored, values };
  });
}

async function readMissingNames(
  rows: readonly StoredRow[],
  references: readonly ReferenceColumn[],
): Promise<Map<unknown, string>> {
  const ids = new Set<string>();
  for (const { field, column } of references) {
    for (const row of rows) if (row[field.name] && !row[column]) ids.add(String(row[field.name]));
  }
  const names = await withFallback(getFromRecordNameTable([...ids]), () => []);
  return new Map(names.map(({ Id, Name }) => [Id, Name]));
}
