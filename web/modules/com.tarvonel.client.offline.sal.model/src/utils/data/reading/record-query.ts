import { joined, Sql, sql, sqlName } from "#lib/utils/sql";
import { type DescribedField, fieldNamed, shareFields } from "../../meta-data/describes.ts";
import { getNameField, isTableInDatabase } from "../../meta-data/object-maps.ts";
import { firstOf, namesAmong, referredName } from "./referred-records.ts";

/** The database joins 64 tables at most. Some are left for those that a condition names. */
const MOST_JOINS = 50;

/** By reference field: the field of the referenced record that is shown for it. */
export type DisplayFields = Record<string, string>;

/** The same as functions that return SQL. They take the alias of the referenced record in the statement. */
export type DisplayColumns = Record<string, (record: Sql) => Sql>;

/**
 * Leaves out fields that the device doesn't have: technicians may not see every field that lookups are configured with.
 */
export async function knownDisplayFields(
  fields: readonly DescribedField[],
  displayFields?: DisplayFields | null,
): Promise<DisplayColumns> {
  const known = fields.map(async ({ name, referenceTo }): Promise<[string, DisplayColumns[string]][]> => {
    const [wanted, referred] = [displayFields?.[name], referenceTo?.at(-1)];
    if (!wanted || !referred || wanted === getNameField(referred)) return [];
    const column = fieldNamed(await shareFields(referred), wanted);
    return column ? [[name, (record) => shownBy(column, referred, record)]] : [];
  });
  return Object.fromEntries((await Promise.all(known)).flat());
}

/**
 * The SQL for the text that is shown for a record. If the field is empty, that is the record's name; if it is a
 * reference, the name of the record that it refers to.
 */
function shownBy(column: DescribedField, table: string, record: Sql): Sql {
  const value = sql`${record}.${sqlName(column.name)}`;
  const shown = column.type === "reference" ? referredName(column, value) : sql`NULLIF(${value}, '')`;
  return sql`IFNULL(${shown}, ${nameIn(table, record)})`;
}

export function nameIn(table: string, record: Sql): Sql {
  return sql`${record}.${sqlName(getNameField(table))}`;
}

/** The column for the record's own name, if another of its fields is shown. */
export function ownNameColumn(column: string): string {
  return `${column} own name`;
}

/** A reference field, with the column under which the name of the referenced record is read. */
export interface ReferenceColumn {
  field: DescribedField;
  column: string;
  /** The name of the referenced table in conditions and sort orders. */
  alias: string;
}

export function referenceColumns(fields: readonly DescribedField[]): ReferenceColumn[] {
  return fields
    .filter(({ type }) => type === "reference")
    .map((field, index) => ({
      field,
      column: field.relationshipName || `field${index}`,
      alias: field.relationshipName ? `${field.relationshipName}Table` : `table${index}`,
    }));
}

/**
 * Selects records of the table `MAIN` together with the names of the records that they refer to, and `more` columns. Offices'
 * modules pass the condition and the order as texts.
 */
export function buildQuery(
  condition: Sql | string | null | undefined,
  table: string,
  fields: readonly DescribedField[],
  order?: Sql | string | null,
  displayFields?: DisplayFields | DisplayColumns | null,
  more: readonly Sql[] = [],
): Sql {
  const columns = [sql`MAIN.*`, ...more];
  const joins: Sql[] = [];
  for (const { field, column, alias } of referenceColumns(fields)) {
    const referred = field.referenceTo?.at(-1);
    const others = namesAmong(field.referenceTo?.slice(0, -1), sql`MAIN.${sqlName(field.name)}`);
    if (!referred || !isTableInDatabase(referred)) {
      if (others.length > 0) columns.push(sql`${firstOf(others)} AS ${sqlName(column)}`);
      continue;
    }
    const ownName = nameIn(referred, sqlName(alias));
    const displayField = displayFields?.[field.name];
    const shown =
      typeof displayField === "string"
        ? sql`${sqlName(alias)}.${sqlName(displayField)}`
        : displayField?.(sqlName(alias));
    const name = shown ?? ownName;
    const source = sql`${sqlName(referred)} AS ${sqlName(alias)}`;
    const isReferred = sql`MAIN.${sqlName(field.name)} = ${sqlName(alias)}.Id`;
    if (joins.length < MOST_JOINS || `${condition}${order}`.includes(alias)) {
      columns.push(sql`${firstOf([name, ...others])} AS ${sqlName(column)}`);
      if (shown) columns.push(sql`${ownName} AS ${sqlName(ownNameColumn(column))}`);
      joins.push(sql`LEFT JOIN ${source} ON ${isReferred}`);
    } else {
      const found = sql`(SELECT ${name} FROM ${source} WHERE ${isReferred})`;
      columns.push(sql`${firstOf([found, ...others])} AS ${sqlName(column)}`);
    }
  }
  const where = condition ? ` WHERE ${condition}` : "";
  return sql`SELECT ${columns} FROM ${joined([sql`${sqlName(table)} AS MAIN`, ...joins], " ")}${new Sql(`${where}${order ?? ""}`)}`;
}
