import type { RestoreData } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXPageReferenceField, FieldOwner } from "../../engine.ts";
import type { LookupChoice } from "../lookup.ts";

/** Puts the result of a view over the page into the field that the view was opened for. */
export function takeAnswer({ viewId, data, viewOptions }: RestoreData, owner: FieldOwner): void {
  if (viewId === "lookup") {
    takeChoice(viewOptions["currentLookupField"] as DPXPageReferenceField, data as LookupChoice);
  }
  if (viewId === "edittext") {
    owner.getFieldInfo(String(viewOptions["fieldName"]))?.getDataBinding().setValue(data);
  }
}

/** The chosen record also fills the fields that are mapped from it. */
function takeChoice(field: DPXPageReferenceField, chosen: LookupChoice): void {
  field.getDataBinding().setValue(chosen.Id__key);
  field.owner.executeFieldMappings(field, chosen);
}
