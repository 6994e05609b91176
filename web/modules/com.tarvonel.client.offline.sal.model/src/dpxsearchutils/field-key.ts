import { packageField } from "#lib/utils";
import type { SearchFieldRow } from "./definition-format.ts";

/** A field as answers and columns name it: with the lookup that leads to it, when it is another record's. */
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
