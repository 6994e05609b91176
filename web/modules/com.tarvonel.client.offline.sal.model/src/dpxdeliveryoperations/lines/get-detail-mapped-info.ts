/*
 * Collects the constant values that a process gives to new lines of one section. The section comes
 * from the process's transaction and leads to its mappings, whose rows are read from the database.
 * The values are then split: words go to the page as they are, while the others are checked
 * against the object's fields and turned into what the page shows. A failure gives the same empty
 * answer as a section without fixed values.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Row } from "../../tables.ts";
import { copiedTo, isDateWord } from "../../utils/data/mapping/date-words.ts";
import { nameOfRecord } from "../../utils/data/reading/read-record.ts";
import { shareFields } from "../../utils/meta-data/describes.ts";
import { FieldSet } from "../../utils/records/field-set.ts";
import { logger } from "../logger.ts";
import { spelled } from "../page-layout/field-names.ts";
import { getTransaction, type ProcessComponent } from "../process-components.ts";
import { readOrRetry } from "../query.ts";
import type { MappedInfo, MappedValue } from "../requests.ts";

/** Returns the fixed values of new lines: words for the page to interpret, and values that are ready to be shown. */
export class GetDetailMappedInfo extends Operation<"DPXDELIVERY.GET_DETAIL_MAPPEDINFO"> {
  protected override async perform({
    processId,
    alias,
  }: Ask<"DPXDELIVERY.GET_DETAIL_MAPPEDINFO">): Promise<MappedInfo> {
    const { components } = await getTransaction(processId);
    const section = components.find(({ layout_id }) => layout_id === alias);
    const values = section ? await readFixedValues(section) : [];
    // Ends here also for an unknown section, before the object's fields are read for nothing.
    if (!section || values.length === 0) return this.recover();
    return {
      mappedLiterals: values.filter(({ value }) => isLiteral(value)),
      mappedValues: await shownValues(
        section.target_object_name,
        values.filter(({ value }) => !isLiteral(value)),
      ),
    };
  }

  protected override recover(): MappedInfo {
    return { mappedLiterals: [], mappedValues: [] };
  }
}

async function readFixedValues(section: ProcessComponent): Promise<MappedValue[]> {
  // A section may lack either mapping. The values come in the order of their rows, whichever of
  // the two mappings they belong to.
  const ids = [section.value_mapping_id, section.object_mapping_id].filter((id) => id);
  const query = sql`SELECT * FROM SFObjectMappingComponent WHERE object_mapping_id IN (${ids}) ORDER BY rowid`;
  const rows = await readOrRetry<Row<"SFObjectMappingComponent">>({ query });
  const fields = await shareFields(section.target_object_name);
  // A row with a source field copies from another record and so has no fixed value.
  return rows
    .filter((row) => !row.source_field_name && row.mapping_value && row.target_field_name) // the office may leave these empty
    .map(({ target_field_name: name, mapping_value: value }) => ({ key: spelled(name, fields), value }));
}

/**
 * Both filters in `perform` rely on this one test, so a value can't land in both lists or in
 * neither.
 */
function isLiteral(value: string): boolean {
  return value.startsWith("KLOR.") || isDateWord(value);
}

/** Leaves out fields that the technician may not see. */
async function shownValues(objectName: string, values: MappedValue[]): Promise<MappedValue[]> {
  const fields = await FieldSet.getFieldSet(objectName);
  const hidden = values.filter(({ key }) => !fields.getConfiguredField(key));
  for (const { key } of hidden) logger().error(`User does not have permission to use: ${key}`);
  const shown = values.filter((each) => !hidden.includes(each));
  return Promise.all(
    shown.map(async ({ key: name, value }) => {
      // The field is certain to exist, because values without one were taken out above. The answer
      // uses the field's own name as its key.
      const { name: key, type } = fields.getConfiguredField(name)!;
      if (type === "boolean") return { key, value: copiedTo(type, value) };
      // A reference is stored as an id but shown by its record's name. The record type stays an
      // id, and other values, such as "Parts" for a text field, pass unchanged.
      return { key, value: type === "reference" && key !== "RecordTypeId" ? await nameOfRecord(value) : value };
    }),
  );
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class(
  "GetDetailMappedInfo",
  GetDetailMappedInfo,
);
