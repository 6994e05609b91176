/** What statements read of the records to which others refer. */
import type { DescribedField } from "../meta-data/describes.ts";
import { getNameField, isTableInDatabase } from "../meta-data/object-maps.ts";
import { sqlName } from "../statements.ts";

/** The table of the records to which a reference field refers, if it is on the device. */
export function referredTable({ referenceTo }: DescribedField): string | undefined {
  return referenceTo?.find((table) => isTableInDatabase(table));
}

/** What the record with the id holds in the column. Like all columns it compares in any letter case. */
export function columnOfRecord(table: string, column: string, id: string): string {
  const source = sqlName(table);
  return `(SELECT ${source}.${sqlName(column)} FROM ${source} WHERE ${source}.Id = ${id}) COLLATE NOCASE`;
}

/** The name of the record whose id the field holds. One that isn't on the device may still be known by name. */
export function referredName(field: DescribedField, id: string): string {
  const known = columnOfRecord("SFRecordName", "Name", id);
  const table = referredTable(field);
  return table ? `IFNULL(${columnOfRecord(table, getNameField(table), id)}, ${known})` : known;
}
