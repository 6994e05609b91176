/*
 * Fills the page's `lstObjectMapInfo` from the mapping ids that its lookup fields hold. One query
 * reads the rows of all these mappings, and each row then joins the mapping with its id. Source
 * names are spelled as the objects behind the lookups spell them, target names as the page's own
 * objects do.
 */
import { packageField, packageFields } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { nameOfRecord } from "../../utils/data/reading/read-record.ts";
import { getTableForId } from "../../utils/meta-data/object-maps.ts";
import type { FieldMapping, PageDescription } from "../page-layout.ts";
import { readOrRetry } from "../query.ts";
import { fieldsOfObjects, fieldsOnPage, spelled } from "./field-names.ts";
import { referredObject } from "./references.ts";
import { fieldsIn } from "./sections.ts";

/** Tells the page which of its fields a chosen record fills. */
export async function addFieldMappings(page: PageDescription): Promise<void> {
  const fields = [...fieldsIn(page.header.sections), ...fieldsIn(page.details)];
  const lookups = fields.filter((field) => packageField(field, "Field_Mapping__c"));
  const ids = new Set(lookups.map((field) => packageField(field, "Field_Mapping__c")!));
  if (ids.size === 0) return;
  const mappings = [...ids].map((mapId): FieldMapping => ({ mapId, objectMap: { fields: [] } }));
  // The page gets the list before the rows are read; the loop below fills these same objects. A
  // mapping without rows keeps an empty field list.
  page.lstObjectMapInfo = mappings;
  const sameRow = sql`object_mapping_id, source_field_name, target_field_name, mapping_value`;
  // Rows that agree in these four columns become one, in the place of the first, so a repeated row
  // doesn't fill its field twice.
  const query = sql`SELECT ${sameRow}, preference_2, preference_3 FROM SFObjectMappingComponent
    WHERE object_mapping_id IN (${[...ids]}) GROUP BY ${sameRow} ORDER BY MIN(rowid)`;
  const rows = await readOrRetry<Row<"SFObjectMappingComponent">>({ query });
  const [known, found] = await Promise.all([fieldsOnPage(page), fieldsOfObjects(lookups.map(referredObject))]);
  for (const row of rows) {
    const mapping = mappings.find(({ mapId }) => mapId === row.object_mapping_id);
    mapping?.objectMap.fields.push({
      fieldMapRecord: packageFields({
        Source_Field_Name__c: spelled(row.source_field_name, found),
        Target_Field_Name__c: spelled(row.target_field_name, known),
        Display_Value__c: row.mapping_value,
        Preference_2__c: spelled(row.preference_2, found),
        Preference_3__c: spelled(row.preference_3, found),
      }),
      referredName: isId(row.mapping_value) ? await nameOfRecord(row.mapping_value) : undefined,
    });
  }
}

function isId(value: string | null): boolean {
  // A plain word of 15 or 18 letters has the form of an id as well, so the value must also belong
  // to a known table.
  return /^\w{15}(\w{3})?$/.test(value ?? "") && Boolean(getTableForId(value));
}
