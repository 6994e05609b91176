import { type Sql, sql } from "#lib/utils/sql";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import { columnOfRecord } from "../../utils/data/reading/referred-records.ts";
import type { PlannedWrite } from "../../utils/data/writing/write-intent.ts";
import type { WriteRequest } from "../../utils/data/writing/write-record.ts";
import { getNameField, getTableForId, isTableInDatabase } from "../../utils/meta-data/object-maps.ts";
import type { Describes } from "./records-to-save.ts";

/**
 * Stores the names of the records that the writes refer to. Technicians also choose records that were found on the
 * server, for which the device has no row with a name.
 */
export function namesOfReferences(
  writes: readonly PlannedWrite[],
  requests: readonly WriteRequest[],
  describes: Describes,
): Sql[] {
  return writes.flatMap(({ Id, objectName, values = {} }) => {
    const fields = describes.get(objectName)?.fields.filter(({ name, type }) => type === "reference" && values[name]);
    if (!fields?.length) return [];
    const record = requests.find(({ data }) => data.Id === Id)?.data;
    return fields.flatMap(({ name }) => {
      const { fieldvalue } = (record?.[name] ?? {}) as Partial<WrappedValue>;
      const Name = String(fieldvalue?.value ?? "").trim();
      // lines show an id followed by a blank if they have found no name
      return Name && Name !== fieldvalue!.key ? notingName(String(values[name]), Name) : [];
    });
  });
}

/** If the record is on the device, its own name is stored: the page may show another of its fields. */
function notingName(Id: string, shown: string): Sql {
  const table = getTableForId(Id);
  const isHere = table && isTableInDatabase(table);
  const name = isHere ? sql`NULLIF(${columnOfRecord(table, getNameField(table), sql`${Id}`)}, '')` : sql`NULL`;
  return sql`INSERT OR REPLACE INTO SFRecordName (Id, Name) SELECT ${Id}, IFNULL(${name}, ${shown})`;
}
