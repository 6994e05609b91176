import type { RestoreData } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { ChosenRecord, DPXPageReferenceField, FieldOwner } from "../../engine.ts";
import { referenceTo } from "../lookup/chosen-record.ts";
import type { TransactionView } from "../transaction-view.ts";

/** Puts the result of a view over the page into the field that the view was opened for. */
export function takeAnswer({ viewId, data, viewOptions }: RestoreData, page: TransactionView, owner: FieldOwner): void {
  if (viewId === "lookup") {
    const field = viewOptions?.["currentLookupField"] ?? page.currentLookupField;
    takeChoice(field as DPXPageReferenceField, page, data as ChosenRecord | undefined);
  }
  if (viewId === "edittext") {
    owner.getFieldInfo(String(viewOptions["fieldName"]))?.getDataBinding().setValue(data);
  }
}

/** The chosen record also fills the fields that are mapped from it. An answer without a record changes nothing. */
function takeChoice(field: DPXPageReferenceField, page: TransactionView, chosen?: ChosenRecord): void {
  if (!chosen?.["Id"]) return;
  field.getDataBinding().setValue(referenceTo(chosen, field));
  page.executeFieldMappings(field, chosen);
}
