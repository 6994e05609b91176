import { withFallback } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { referenceTo } from "../../utils/data/reading/read-record.ts";
import { getFromRecordNameTable } from "../../utils/data/reading/record-names.ts";
import { type DisplayColumns, nameIn } from "../../utils/data/reading/record-query.ts";
import type { StoredRow } from "../../utils/data/writing/compare-rows.ts";
import type { DescribedField } from "../../utils/meta-data/describes.ts";
import { isTableInDatabase } from "../../utils/meta-data/object-maps.ts";
import { logger } from "../logger.ts";
import { execQuery } from "../query.ts";

export interface LineRow {
  /** As the table holds it. */
  stored: StoredRow;
  /** As pages use it: null becomes an empty text, and references have names. */
  values: Record<string, unknown>;
}

/** A reference field, and what a SELECT of the referenced records' names reads. The device may have no table of them. */
export interface NamedReference {
  field: string;
  names?: Sql;
}

interface FoundName extends Row<"SFRecordName"> {
  names: string;
}

export function namedReferences(
  fields: readonly DescribedField[],
  displayColumns: DisplayColumns = {},
): NamedReference[] {
  return fields
    .filter(({ type }) => type === "reference")
    .map(({ name: field, referenceTo }) => {
      const table = referenceTo?.at(-1) ?? "";
      if (!isTableInDatabase(table)) return { field };
      const name = displayColumns[field]?.(sql`MAIN`) ?? nameIn(table, sql`MAIN`);
      return { field, names: sql`${name} AS Name FROM ${sqlName(table)} AS MAIN` };
    });
}

/**
 * Reads rows, and then the name of each referenced record once. Hundreds of lines refer to a handful of records, whose
 * names a join would read again for every line.
 */
export async function readLineRows(query: Sql, references: readonly NamedReference[]): Promise<LineRow[]> {
  const rows = await execQuery<StoredRow>({ query });
  const known = await readNames(rows, references);
  return rows.map((stored) => {
    // there are hundreds of rows, and copying one is faster than filling an object member by member
    const values: LineRow["values"] = { ...stored };
    for (const column in stored) if (stored[column] === null) values[column] = "";
    for (const { field, names } of references) {
      const id = stored[field];
      // the blank marks an id whose name is unknown, to tell it from an id whose name hasn't been looked up yet
      const otherName = known.get(String(id)) || (id && `${id} `);
      values[field] = referenceTo(field, id, names && known.get(`${names}${id}`), otherName);
    }
    return { stored, values };
  });
}

/** Returns the names by `names` and id. A name that comes from SFRecordName has only the id as its key. */
async function readNames(
  rows: readonly StoredRow[],
  references: readonly NamedReference[],
): Promise<Map<string, string>> {
  const wanted = new Map<string, { names?: Sql; ids: Set<string> }>();
  for (const { field, names } of references) {
    const { ids } = wanted.get(String(names)) ?? { ids: new Set() };
    for (const row of rows) if (row[field]) ids.add(String(row[field]));
    if (ids.size > 0) wanted.set(String(names), { names, ids });
  }
  const readings = [...wanted.values()].flatMap(({ names, ids }) => {
    if (!names) return [];
    return sql`SELECT ${String(names)} AS names, Id, ${names} WHERE Id IN (${[...ids]})`;
  });
  const reading = () => execQuery<FoundName>({ query: joined(readings, " UNION ALL ") });
  const found = readings.length > 0 ? await withFallback(reading(), nothing) : [];
  const known = new Map(found.map(({ names, Id, Name }) => [`${names}${Id}`, Name]));
  const nameless = [...wanted.values()].flatMap(({ names, ids }) =>
    [...ids].filter((id) => !names || !known.get(`${names}${id}`)),
  );
  const others = await withFallback(getFromRecordNameTable([...new Set(nameless)]), nothing);
  for (const { Id, Name } of others) known.set(Id, Name);
  return known;
}

function nothing(reason: unknown): [] {
  logger().error(`Lines show ids, since names cannot be read: ${reason}`);
  return [];
}
