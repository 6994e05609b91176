/** Remembers which records refer to one of the other application's that has no id of the server yet. */
import type { DescribedField } from "../meta-data/describes.ts";
import { execQuery } from "../query.ts";
import { insertIfNotUpdated, update } from "../statements.ts";
import { type RecordData, storedPart } from "./column-values.ts";

const REFERRED_OBJECTS = /Site__c|Installed_Product__c|Sub_Location__c|^Account$/;

/** No save waits for this or fails by it. */
export function updateDependentRecords(fields: readonly DescribedField[], table: string, data: RecordData): void {
  for (const { name, type, referenceTo } of fields) {
    const id = type === "reference" ? String(storedPart(data[name])) : "";
    if (!id.includes("transient-") || !referenceTo?.some((object) => REFERRED_OBJECTS.test(object))) continue;
    const field = { parent_record_id: data.Id!, parent_field_name: name };
    const reference = { local_id: id, parent_object_name: table };
    execQuery({
      queryArray: [
        update("SyncDependentLog", reference, field),
        insertIfNotUpdated("SyncDependentLog", { ...reference, ...field }),
      ],
    });
  }
}
