/** SQL that reads from the records to which others refer. */
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { DescribedField } from "../../meta-data/describes.ts";
import { getNameField, isTableInDatabase } from "../../meta-data/object-maps.ts";

/** The table of the records to which a reference field refers, if it is on the device. */
export function referredTable({ referenceTo }: DescribedField): string | undefined {
  return referenceTo?.find((table) => isTableInDatabase(table));
}

/** The value of a column in the record with this id. Like all columns, it is compared without regard to letter case. */
export function columnOfRecord(table: string, column: string, id: Sql): Sql {
  const source = sqlName(table);
  return sql`(SELECT ${source}.${sqlName(column)} FROM ${source} WHERE ${source}.Id = ${id}) COLLATE NOCASE`;
}

/** The name of the record whose id the field holds. One that isn't on the device may still be known by name. */
export function referredName({ referenceTo }: DescribedField, id: Sql): Sql {
  return firstOf([...namesAmong(referenceTo, id), columnOfRecord("SFRecordName", "Name", id)]);
}

/**
 * The name of the record from each object that a field may refer to: an event, for example, is about an order, a
 * customer or a machine.
 */
export function namesAmong(objectNames: readonly string[] | null | undefined, id: Sql): Sql[] {
  const tables = (objectNames ?? []).filter((table) => isTableInDatabase(table));
  return tables.map((table) => columnOfRecord(table, getNameField(table), id));
}

export function firstOf(values: readonly Sql[]): Sql {
  return values.length > 1 ? sql`COALESCE(${values})` : values[0]!;
}
