import { packageField } from "#lib/utils";
import type { SearchFieldRow } from "./definition-format.ts";

/**
 * Returns the name of a field in results and columns. If the field is in another record, the name starts with the
 * lookup that refers to it.
 */
export function fieldKey({ fieldName, parentReferenceName }: LookedUpField): string {
  return parentReferenceName ? `${parentReferenceName}-${fieldName}` : fieldName;
}

/** The same for a configured field. */
export function keyOfRow(row: SearchFieldRow): string {
  return fieldKey({
    fieldName: packageField(row, "Field_Name__c") ?? "",
    parentReferenceName: packageField(row, "Lookup_Field_API_Name__c"),
  });
}

export interface LookedUpField {
  fieldName: string;
  /** If the field is in another record, the searched object's lookup that refers to it. */
  parentReferenceName?: string | null;
}
