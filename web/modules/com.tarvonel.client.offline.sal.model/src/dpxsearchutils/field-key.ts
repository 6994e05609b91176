import { packageField } from "#lib/utils";
import type { SearchFieldRow } from "./definition-format.ts";

/** The name of a field in answers and columns. Another record's field has the lookup that leads to it in front. */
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
  /** The searched object's lookup that leads to the record with the field. */
  parentReferenceName?: string | null;
}
