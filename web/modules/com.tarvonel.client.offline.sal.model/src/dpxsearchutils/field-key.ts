/** A field as answers and columns name it: with the lookup that leads to it, when another object owns it. */
export function fieldKey(
  { fieldName, parentName, parentReferenceName }: OwnedField,
  searchedObject: string | undefined,
): string {
  const isOfAnother = parentName && parentName !== searchedObject;
  return isOfAnother && parentReferenceName ? `${parentReferenceName}-${fieldName}` : fieldName;
}

export interface OwnedField {
  fieldName: string;
  /** The object that owns the field. */
  parentName?: string | null;
  /** The searched object's lookup that leads to it. */
  parentReferenceName?: string | null;
}
