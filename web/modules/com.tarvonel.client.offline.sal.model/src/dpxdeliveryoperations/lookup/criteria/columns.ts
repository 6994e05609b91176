import { shareDescribe } from "../../../utils/meta-data/describes.ts";
import { isTableInDatabase } from "../../../utils/meta-data/object-maps.ts";
import { sqlName } from "../../../utils/statements.ts";
import type { DescribedField } from "../../../utils.ts";

/** Where the local database holds a field. */
export interface Column {
  /** For a statement that calls the object's table `MAIN`. */
  sql: string;
  /** Missing where the device doesn't know the field. */
  type?: string | null;
}

/** Finds a field of an object, or of a record that it refers to: "RecordType.Name". */
export async function findColumn(objectName: string, path: string): Promise<Column> {
  const relationships = path.split(".");
  const name = relationships.pop()!;
  let owner = objectName;
  let columnOf = (field: string) => `MAIN.${sqlName(field)}`;
  for (const relationship of relationships) {
    const reference = await findField(owner, ({ relationshipName }) => isSame(relationshipName, relationship));
    const referred = reference && referredTable(reference);
    if (!referred) return { sql: `MAIN.${sqlName(path)}` }; // which the database will miss by this name
    const id = columnOf(reference.name);
    columnOf = (field) => columnOfRecord(referred, field, id);
    owner = referred;
  }
  const field = await findField(owner, (each) => isSame(each.name, name));
  return { sql: columnOf(name), type: field?.type };
}

/** The table of the records to which a reference field refers, if it is on the device. */
export function referredTable({ referenceTo }: DescribedField): string | undefined {
  return referenceTo?.find((table) => isTableInDatabase(table));
}

/** What the record with the id holds in the column. Like all columns it compares in any letter case. */
export function columnOfRecord(table: string, column: string, id: string): string {
  const source = sqlName(table);
  return `(SELECT ${source}.${sqlName(column)} FROM ${source} WHERE ${source}.Id = ${id}) COLLATE NOCASE`;
}

async function findField(
  objectName: string,
  isMeant: (field: DescribedField) => boolean,
): Promise<DescribedField | undefined> {
  const describe = await shareDescribe(objectName).catch(() => undefined);
  return describe?.fields.find(isMeant);
}

function isSame(name: string | null | undefined, other: string): boolean {
  return name?.toLowerCase() === other.toLowerCase();
}
