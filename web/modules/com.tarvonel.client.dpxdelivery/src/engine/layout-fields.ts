import { packageField } from "#lib/utils";
import type {
  LayoutField,
  LayoutRecord,
  TransactionDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";

/** The describes of objects, by name. */
export type Describes = Readonly<Record<string, TransactionDescribe | undefined>>;

/** A field as the layout has it. For a field that isn't in the layout, only the name from the object's describe. */
export type FieldRecord = LayoutField | { name: string };

export function fieldNameOf(field: FieldRecord): string {
  const { fieldDetail } = field as Partial<LayoutField>;
  return fieldDetail ? (packageField(fieldDetail, "Field_API_Name__c") ?? "") : (field as { name: string }).name;
}

export function objectNameIn(layout: LayoutRecord): string {
  return packageField(layout, "Object_Name__c") ?? "";
}
