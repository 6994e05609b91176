import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { columnOfRecord, referredTable } from "../../../utils/data/reading/referred-records.ts";
import { shareDescribe } from "../../../utils/meta-data/describes.ts";
import type { DescribedField } from "../../../utils.ts";

/** A field as the local database has it. */
export interface Column {
  /** Reads the field, in statements that call the object's table `MAIN`. */
  stored: Sql;
  /** Missing if the device doesn't know the field. */
  type?: string | null;
}

/** The part of a date that each of the server's date functions returns. For times, it is the part in GMT. */
const DATE_FUNCTIONS: Record<string, string> = {
  DAY_ONLY: "%Y-%m-%d",
  CALENDAR_YEAR: "%Y",
  CALENDAR_MONTH: "%m",
  DAY_IN_MONTH: "%d",
  DAY_IN_YEAR: "%j",
  HOUR_IN_DAY: "%H",
};

export function isDateFunction(name: string): boolean {
  return name.toUpperCase() in DATE_FUNCTIONS;
}

/**
 * Finds a field of an object, or of a record that it refers to: "RecordType.Name". It may be inside a function, as in
 * "CALENDAR_YEAR(CreatedDate)".
 */
export async function findColumn(objectName: string, path: string): Promise<Column> {
  const [, taker = "", source] = /^(\w+)\((.*)\)$/.exec(path) ?? [];
  if (source) {
    const { stored } = await findColumn(objectName, source);
    const format = DATE_FUNCTIONS[taker.toUpperCase()]!;
    return { stored: sql`strftime(${format}, ${stored})`, type: format === "%Y-%m-%d" ? "date" : "int" };
  }
  const relationships = path.split(".");
  const name = relationships.pop()!;
  let owner = objectName;
  let columnOf = (field: string) => sql`MAIN.${sqlName(field)}`;
  for (const relationship of relationships) {
    const reference = await findField(owner, ({ relationshipName }) => isSame(relationshipName, relationship));
    const referred = reference && referredTable(reference);
    if (!referred) return { stored: sql`MAIN.${sqlName(path)}` }; // the database will complain about this name
    const id = columnOf(reference.name);
    columnOf = (field) => columnOfRecord(referred, field, id);
    owner = referred;
  }
  const field = await findField(owner, (each) => isSame(each.name, name));
  return { stored: columnOf(name), type: field?.type };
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
