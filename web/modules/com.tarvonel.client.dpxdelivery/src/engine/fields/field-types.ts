import { packageField } from "#lib/utils";
import type { LayoutField } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Constants } from "../../constants.ts";
import { DPXPageListField, DPXPageQuestionField } from "../checklists/checklist-fields.ts";
import { type FieldRecord, fieldNameOf } from "../layout-fields.ts";
import type { FieldOwner } from "./field-owner.ts";
import { DPXPageBooleanField, DPXPageField } from "./page-field.ts";
import { DPXPageMultiPicklistField, DPXPagePicklistField, DPXPageRecordTypeField } from "./picklist-field.ts";
import { DPXPageReferenceField } from "./reference-field.ts";

const BY_TYPE: Record<string, typeof DPXPageField | undefined> = {
  boolean: DPXPageBooleanField,
  picklist: DPXPagePicklistField,
  multipicklist: DPXPageMultiPicklistField,
  reference: DPXPageReferenceField,
};

/** For checklists, whose layouts declare questions and lists as references with one of these detail types. */
const BY_DETAIL: Record<string, typeof DPXPageField | undefined> = {
  Question: DPXPageQuestionField,
  List: DPXPageListField,
};

/** Creates a field of the class for its type. New field types are added to the tables above. */
export function createField(record: FieldRecord, owner: FieldOwner): DPXPageField {
  const { fieldDetail } = record as Partial<LayoutField>;
  const name = fieldNameOf(record);
  const type = packageField(fieldDetail, "DataType__c") ?? owner.root.getFieldType(owner.objectName, name) ?? "";
  const detail = type === "reference" ? packageField(fieldDetail, "Detail_Type__c") : undefined;
  const Field = name === Constants.RECORD_TYPE_ID ? DPXPageRecordTypeField : (BY_DETAIL[detail ?? ""] ?? BY_TYPE[type]);
  return (Field ?? DPXPageField).create(record, owner);
}
