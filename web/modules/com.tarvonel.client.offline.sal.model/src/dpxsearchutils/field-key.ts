import { packageField } from "#lib/utils";
import type { SearchedObject, SearchFieldRow } from "./definition-format.ts";

/** A field as answers and columns name it: with the lookup that leads to it, when another object owns it. */
export function fieldKey(
  { fieldName, parentName, parentReferenceName }: OwnedField,
  searchedObject: string | undefined,
): string {
  const isOfAnother = parentName && parentName !== searchedObject;
  return isOfAnother && parentReferenceName ? `${parentReferenceName}-${fieldName}` : fieldName;
}

/** The same for a configured field. */
export function keyOfRow(row: SearchFieldRow, searched: SearchedObject["objectDetails"]): string {
  const field = {
    fieldName: packageField(row, "Field_Name__c") ?? "",
    parentName: packageField(row, "Object_Name2__c"),
    parentReferenceName: packageField(row, "Lookup_Field_API_Name__c"),
  };
  return fieldKey(field, packageField(searched, "Target_Object_Name__c"));
}

export interface OwnedField {
  fieldName: string;
  /** The object that owns the field. */
  parentName?: string | null;
  /** The searched object's lookup that leads to it. */
  parentReferenceName?: string | null;
}
