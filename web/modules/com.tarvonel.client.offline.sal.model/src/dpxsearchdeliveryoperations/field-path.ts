/** Finds where the value of a configured field is stored: in the searched record itself or in one that it refers to. */

import { NUMBER_TYPES, packageField } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import { columnOfRecord, referredTable } from "../utils/data/reading/referred-records.ts";
import { type DescribedField, fieldNamed, type ObjectDescribe } from "../utils/meta-data/describes.ts";
import { getNameField, isTableInDatabase } from "../utils/meta-data/object-maps.ts";

export interface FieldPath {
  /** The lookups to follow, each with the table of the records that it refers to. */
  lookups: { field: string; table: string }[];
  field: string;
  /** Missing if the path leads to the name of a record. */
  fldDescribe?: DescribedField;
  isNumber?: boolean;
}

/** The table with the names of records that aren't on the device. */
export const NAMES = "SFRecordName";

/**
 * Returns the path to a configured field, or nothing if the device doesn't have the field or the table of a record on
 * the way.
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

/** In small letters. Without a configured type, the field has its own. */
export function displayType(row: SearchFieldRow): string {
  return (packageField(row, "Display_Type__c") || row.fldDescribe?.type || "").toLowerCase();
}

export function isOwnField(row: SearchFieldRow, { fields }: Readonly<ObjectDescribe>): boolean {
  const field = packageField(row, "Field_Name__c");
  return Boolean(packageField(row, "Object_Name2__c")) && fields.some(({ name }) => name === field);
}

/**
 * The same, but starting at the record that has the field. For a reference, the path ends at the name of the referenced
 * record.
 */
export function namedPathTo(row: SearchFieldRow): FieldPath {
  const field = packageField(row, "Field_Name__c") ?? "";
  const type = displayType(row);
  if (type !== "reference") {
    return { lookups: [], field, fldDescribe: row.fldDescribe, isNumber: NUMBER_TYPES.includes(type) };
  }
  const named = packageField(row, "Object_Name__c") ?? "";
  // an owner may also be a queue, which isn't on any device; of other records, the device may only have the names
  const table = isTableInDatabase(named) ? named : (referredTable(row.fldDescribe) ?? NAMES);
  return { lookups: [{ field, table }], field: getNameField(table) };
}

/** Returns the condition that a field's value matches. Records on the way are read once, not for each searched record. */
export function whereField({ lookups, field }: FieldPath, matches: (column: Sql) => Sql, owner = sql`MAIN`): Sql {
  const [lookup, ...rest] = lookups;
  if (!lookup) return matches(sql`${owner}.${sqlName(field)}`);
  const table = sqlName(lookup.table);
  const found = [sql`SELECT ${table}.Id FROM ${table} WHERE ${whereField({ lookups: rest, field }, matches, table)}`];
  if (rest.length === 0 && field === getNameField(lookup.table)) {
    // a record that isn't on the device may still be known by name
    const isElsewhere = sql`SFRecordName.Id NOT IN (SELECT Id FROM ${table})`;
    found.push(
      sql`SELECT SFRecordName.Id FROM SFRecordName WHERE (${matches(sql`SFRecordName.Name`)}) AND ${isElsewhere}`,
    );
  }
  return sql`${owner}.${sqlName(lookup.field)} IN (${joined(found, " UNION ALL ")})`;
}

/** Returns the SQL that reads the field's value. */
export function valueAt({ lookups, field }: FieldPath): Sql {
  const last = lookups.at(-1);
  return last ? columnOfRecord(last.table, field, referenceAt(lookups)) : sql`MAIN.${sqlName(field)}`;
}

/**
 * Returns the SQL that reads the field's value as it is shown. If a referenced record isn't on the device, its name may
 * still be known.
 */
export function shownAt(path: FieldPath): Sql {
  const last = path.lookups.at(-1);
  if (!last || path.field !== getNameField(last.table)) return valueAt(path);
  const knownName = columnOfRecord("SFRecordName", "Name", referenceAt(path.lookups));
  return sql`IFNULL(NULLIF(${valueAt(path)}, ''), ${knownName})`;
}

/** Returns the SQL that reads the id of the record that the last lookup refers to. */
export function referenceAt(lookups: FieldPath["lookups"]): Sql {
  return valueAt({ lookups: lookups.slice(0, -1), field: lookups.at(-1)!.field });
}
