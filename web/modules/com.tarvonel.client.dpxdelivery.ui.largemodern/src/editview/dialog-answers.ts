import type { RestoreData } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXPageReferenceField, FieldOwner } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { referenceTo } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/lookup";

/** Puts what a dialog over a page has answered into the field for which it was opened. */
export function takeDialogAnswer(
  { viewId, data, viewOptions }: RestoreData,
  owner: FieldOwner,
  lookupField?: DPXPageReferenceField,
): void {
  if (viewId === "lookup" && lookupField) takeChoice(lookupField, data as Record<string, unknown>);
  if (viewId === "edittext") {
    owner.getFieldInfo(String(viewOptions["fieldName"]))?.getDataBinding().setValue(data);
  }
}

/** The chosen record also fills the fields that are mapped from it. */
function takeChoice(field: DPXPageReferenceField, chosen: Record<string, unknown>): void {
  field.getDataBinding().setValue(referenceTo(chosen, field));
  field.owner.executeFieldMappings(field, chosen);
}
