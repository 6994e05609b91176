/** Where the device keeps what a configured search names: in a machine, or in a record to which that leads. */
import type { Sql } from "#lib/utils/sql-literal";
import type { FieldPath } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/field-path";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { SearchField } from "../configuration/explorer-configuration.ts";

/** What a statement has to know beside the question. */
export interface SearchContext {
  /** Those of machines. */
  fields: readonly DescribedField[];
  userId?: string;
}

/** From a machine to what a configured field shows. */
export function pathTo(field: SearchField, context: SearchContext): FieldPath {
  const { fieldName, lookupFieldAPIName, objectName2, relatedObjectName, fKeyNameField = "Name" } = field;
  const lookups: FieldPath["lookups"] = [];
  if (lookupFieldAPIName && objectName2) {
    lookups.push({ field: referenceBehind(lookupFieldAPIName, context), table: objectName2 });
  }
  if (typeOf(field) !== "reference" || !relatedObjectName) return { lookups, field: fieldName };
  return { lookups: [...lookups, { field: fieldName, table: relatedObjectName }], field: fKeyNameField };
}

/** The field of a machine that a relationship belongs to. */
export function referenceBehind(relationship: string, { fields }: SearchContext): string {
  const reference = fields.find(({ relationshipName }) => relationshipName === relationship);
  return reference?.name ?? relationship.replace(/__r$/, "__c");
}

/** Who may see a field of another record may still not see which record that is. */
export function isReachable({ lookupFieldAPIName }: SearchField, context: SearchContext): boolean {
  if (!lookupFieldAPIName) return true;
  const reference = referenceBehind(lookupFieldAPIName, context);
  return context.fields.some(({ name }) => name === reference);
}

export function typeOf({ displayType = "" }: SearchField): string {
  return displayType.toLowerCase();
}

/** An explorer of its own keeps moments as the org writes them. */
export function momentIn(column: string): Sql {
  return `datetime(replace(${column}, '+0000', ''))`;
}
