import { packageField } from "#lib/utils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { OfflineRecord } from "../../utils/records/record.ts";
import { fieldsIn } from "../page-layout/sections.ts";
import type { LayoutRecord, PageDescription } from "../page-layout.ts";
import type { PageRecords } from "./page-records.ts";

/**
 * If a mapping has copied a reference into a text field that the page shows, puts the record's name there. A field that
 * isn't shown may be meant for the id.
 */
export function nameCopiedReferences({ header, sections }: PageRecords, page: PageDescription): void {
  takeNames([header], fieldsIn(page.header.sections));
  for (const { component, lines } of sections) {
    takeNames(lines, fieldsIn(page.details.filter(({ dtlLayoutId }) => dtlLayoutId === component.layout_id)));
  }
}

function takeNames(records: OfflineRecord[], fields: LayoutRecord[]): void {
  for (const field of fields) {
    const name = packageField(field, "Field_API_Name__c");
    if (!name || !["string", "textarea"].includes(packageField(field, "DataType__c") ?? "")) continue;
    for (const record of records) if (record[name]) record[name] = unwrap(record[name]);
  }
}
