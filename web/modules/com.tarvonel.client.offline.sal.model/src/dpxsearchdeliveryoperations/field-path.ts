/** Where the device keeps what a configured field shows: in the searched record, or in one that it leads to. */
import { NUMBER_TYPES, packageField } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
import type { SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import { columnOfRecord, referredTable } from "../utils/data/reading/referred-records.ts";
import { type DescribedField, fieldNamed, type ObjectDescribe } from "../utils/meta-data/describes.ts";
import { getNameField, isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { sqlName } from "../utils/statements.ts";

export interface FieldPath {
  /** The lookups on the way, each with the table of the records to which it leads. */
  lookups: { field: string; table: string }[];
  field: string;
  /** Missing where the path leads to the name of a record. */
  fldDescribe?: DescribedField;
  isNumber?: boolean;
}

/** The table with the names of records that the device doesn't hold. */
export const NAMES = "SFRecordName";

/**
 * The path to a configured field. Nothing where the device has no such field, or no records of the objects on the way.
 */
export function pathTo(row: SearchFieldRow, searched: Readonly<ObjectDescribe>): FieldPath | undefined {
  const lookupName = packageField(row, "Lookup_Field_API_Name__c");
  if (!lookupName) return isOwnField(row, searched) ? namedPathTo(row) : undefined;
  const owner = packageField(row, "Object_Name2__c") ?? "";
  const names = [lookupName, lookupName.replace(/__r$/i, "__c"), `${lookupName}Id`];
  const [lookup] = names.flatMap((name) => fieldNamed(searched.fields, name) ?? []);
  if (!lookup || !isTableInDatabase(owner)) return undefined;
  const rest = namedPathTo(row);
  return { ...rest, lookups: [{ field: lookup.name, table: owner }, ...rest.lookups] };
}

export function isOwnField(row: SearchFieldRow, { fields }: Readonly<ObjectDescribe>): boolean {
  const field = packageField(row, "Field_Name__c");
  return Boolean(packageField(row, "Object_Name2__c")) && fields.some(({ name }) => name === field);
}

/** The same from the record that has the field. A reference leads on to the name of the record that it points to. */
export function namedPathTo(row: SearchFieldRow): FieldPath {
  const field = packageField(row, "Field_Name__c") ?? "";
  const type = packageField(row, "Display_Type__c")?.toLowerCase() ?? "";
  if (type !== "reference") {
    return { lookups: [], field, fldDescribe: row.fldDescribe, isNumber: NUMBER_TYPES.includes(type) };
  }
  const named = packageField(row, "Object_Name__c") ?? "";
  // an owner may also be a queue, which no device knows; of other records the device may know only the names
  const table = isTableInDatabase(named) ? named : (referredTable(row.fldDescribe) ?? NAMES);
  return { lookups: [{ field, table }], field: getNameField(table) };
}

/**
 * The condition that a field's value matches. The records on the way are read once, and not for each searched record.
 */
export function whereField({ lookups, field }: FieldPath, matches: (column: string) => string, owner = "MAIN"): Sql {
  const [lookup, ...rest] = lookups;
  if (!lookup) return matches(`${owner}.${sqlName(field)}`);
  const table = sqlName(lookup.table);
  const found = [`SELECT ${table}.Id FROM ${table} WHERE ${whereField({ lookups: rest, field }, matches, table)}`];
  if (rest.length === 0 && field === getNameField(lookup.table)) {
    // a record that isn't on the device may still be known by name
    const isElsewhere = `SFRecordName.Id NOT IN (SELECT Id FROM ${table})`;
    found.push(`SELECT SFRecordName.Id FROM SFRecordName WHERE (${matches("SFRecordName.Name")}) AND ${isElsewhere}`);
  }
  return `${owner}.${sqlName(lookup.field)} IN (${found.join(" UNION ALL ")})`;
}

/** The SQL that reads what the field holds. */
export function valueAt({ lookups, field }: FieldPath): Sql {
  const last = lookups.at(-1);
  return last ? columnOfRecord(last.table, field, referenceAt(lookups)) : `MAIN.${sqlName(field)}`;
}

/** The SQL that reads what is shown of the field. A record that isn't on the device may still be known by name. */
export function shownAt(path: FieldPath): Sql {
  const last = path.lookups.at(-1);
  if (!last || path.field !== getNameField(last.table)) return valueAt(path);
  return `IFNULL(NULLIF(${valueAt(path)}, ''), ${columnOfRecord("SFRecordName", "Name", referenceAt(path.lookups))})`;
}

/** The id of the record to which the last lookup leads. */
export function referenceAt(lookups: FieldPath["lookups"]): Sql {
  return valueAt({ lookups: lookups.slice(0, -1), field: lookups.at(-1)!.field });
}
