/** Where the device stores the fields of a configured search: in the machine, or in a record that the machine refers to. */
import { type Sql, sql } from "#lib/utils/sql";
import type { FieldPath } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/field-path";
import {
  type DescribedField,
  fieldNamed,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import type { SearchField } from "../configuration/explorer-configuration.ts";

/** What a statement needs besides the question. */
export interface SearchContext {
  /** The fields of machines. */
  fields: readonly DescribedField[];
  userId?: string;
}

/** The path from a machine to the value that a configured field shows. */
export function pathTo(field: SearchField, context: SearchContext): FieldPath {
  const { fieldName, lookupFieldAPIName, objectName, objectName2, relatedObjectName, fKeyNameField } = field;
  const lookups: FieldPath["lookups"] = [];
  if (lookupFieldAPIName) {
    lookups.push({ field: referenceBehind(lookupFieldAPIName, context), table: objectName2 || objectName });
  }
  if (typeOf(field) !== "reference" || !relatedObjectName) return { lookups, field: fieldName };
  const name = fKeyNameField || getNameField(relatedObjectName);
  return { lookups: [...lookups, { field: fieldName, table: relatedObjectName }], field: name };
}

/** The machine's field that holds the relationship's reference. */
export function referenceBehind(relationship: string, { fields }: SearchContext): string {
  const reference = fields.find(({ relationshipName }) => relationshipName === relationship);
  return reference?.name ?? relationship.replace(/__r$/, "__c");
}

/**
 * Whether a search can get to the field's record. A technician may see another record's field, but not the reference to that
 * record.
 */
export function isReachable({ fieldName, lookupFieldAPIName }: SearchField, context: SearchContext): boolean {
  const own = lookupFieldAPIName ? referenceBehind(lookupFieldAPIName, context) : fieldName;
  return fieldNamed(context.fields, own) !== undefined;
}

export function typeOf({ displayType = "" }: SearchField): string {
  return displayType.toLowerCase();
}

/** A stand-alone explorer stores dates with times as the org writes them. */
export function momentIn(column: Sql): Sql {
  return sql`datetime(replace(${column}, '+0000', ''))`;
}
