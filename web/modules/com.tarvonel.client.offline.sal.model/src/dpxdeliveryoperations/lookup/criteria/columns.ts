import { columnOfRecord, referredTable } from "../../../utils/data/reading/referred-records.ts";
import { shareDescribe } from "../../../utils/meta-data/describes.ts";
import { sqlName } from "../../../utils/statements.ts";
import type { DescribedField } from "../../../utils.ts";

/** A field as the local database has it. */
export interface Column {
  /** The SQL that reads the field, for statements that call the object's table `MAIN`. */
  sql: string;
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
    const { sql } = await findColumn(objectName, source);
    const format = DATE_FUNCTIONS[taker.toUpperCase()]!;
    return { sql: `strftime('${format}', ${sql})`, type: format === "%Y-%m-%d" ? "date" : "int" };
  }
  const relationships = path.split(".");
  const name = relationships.pop()!;
  let owner = objectName;
  let columnOf = (field: string) => `MAIN.${sqlName(field)}`;
  for (const relationship of relationships) {
    const reference = await findField(owner, ({ relationshipName }) => isSame(relationshipName, relationship));
    const referred = reference && referredTable(reference);
    if (!referred) return { sql: `MAIN.${sqlName(path)}` }; // the database will complain about this name
    const id = columnOf(reference.name);
    columnOf = (field) => columnOfRecord(referred, field, id);
    owner = referred;
  }
  const field = await findField(owner, (each) => isSame(each.name, name));
  return { sql: columnOf(name), type: field?.type };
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
