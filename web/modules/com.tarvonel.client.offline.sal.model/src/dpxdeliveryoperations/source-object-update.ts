/** What a process changes in the records that its own are made from. */
import { KLOR, NUMBER_TYPES } from "#lib/utils";
import type { TransactionRecord } from "../impl/page-data.ts";
import type { Row } from "../tables.ts";
import { type RecordData, storedPart } from "../utils/data/column-values.ts";
import type { StoredRow } from "../utils/data/compare-rows.ts";
import { copiedTo, isDateWord, meaningFor } from "../utils/data/date-words.ts";
import type { WriteRequest } from "../utils/data/write-record.ts";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { getTableForId } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { OfflineRecord } from "../utils/records/record.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { logger } from "./logger.ts";

/**
 * The names are seen from the process: `source_field_name` is the field that gets changed,
 * `target_field_name` the field of the page's record that is copied. If the latter is empty,
 * `display_value` is used as a fixed value.
 */
export type SourceUpdate = Row<"SFSourceUpdate">;

/** A record of the page, with the id of the one that it is made from. */
export interface Descendant {
  record: TransactionRecord;
  /**
   * Without it, the record changes no source.
   */
  sourceId?: string;
  isHeader?: boolean;
}

/**
 * Changes the sources of records as the process wants it, and answers what is to be written of them. Where the save writes
 * such a record itself, the change goes into that request.
 */
export async function changeSources(
  salesforceProcessId: string,
  descendants: readonly Descendant[],
  saved: readonly WriteRequest[],
): Promise<WriteRequest[]> {
  const updates = await readUpdates(salesforceProcessId);
  if (updates.length === 0) return [];
  // Ids are compared in their current form, and the set makes two lines from the same source share
  // one record, so that their changes add up.
  const ids = new Set(descendants.map(({ sourceId }) => currentIdOf(sourceId)).filter((id) => id !== undefined));
  const own = saved.filter(({ data }) => ids.has(currentIdOf(data.Id) ?? ""));
  // The request object stays the same and only its data are replaced, so the caller's own request
  // carries the changes.
  for (const request of own) request.data = new OfflineRecord(request.data, request.type) as RecordData;
  const others = await readSources([...ids].filter((id) => !own.some(({ data }) => currentIdOf(data.Id) === id)));
  const sources = [...own, ...others];
  // The loop below doesn't wait for anything, so each record has to be ready before it starts.
  await Promise.all(sources.map(({ data }) => new Promise<void>((go) => recordIn(data).onReady(() => go()))));

  // Updates run in the outer loop, so one is applied to all records before the next, which may
  // build on its result.
  for (const update of updates) {
    for (const { record, sourceId, isHeader = false } of descendants) {
      const source = sources.find(({ data }) => currentIdOf(data.Id) === currentIdOf(sourceId));
      // "TARGET" updates take their values from the header, the others from the lines. With
      // "Increase", two lines of 2 and 3 bring a source value of 10 to 12 and then 15.
      if (source && isHeader === (update.component_type === "TARGET")) {
        changeSource(record, recordIn(source.data), update);
      }
    }
  }
  // The changes to `own` are already in the caller's requests, so only the additional records are
  // returned.
  return others;
}

/** Applies one line of the configuration, in memory. Without a record to copy from only fixed values count. */
export function changeSource(
  from: Readonly<Record<string, unknown>> | undefined,
  source: OfflineRecord,
  { source_field_name: field, target_field_name: copied, display_value: text, action }: SourceUpdate,
): void {
  // The id is refused in any spelling, since changing it would make the record a different one.
  if (field.toLowerCase() === "id") {
    const message = "Source Update: Cannot mapping into id field. Please remove the mapping!";
    return void KLOR.getLoggingService().getLogger().error(message);
  }
  const type = source.getFieldType(field);
  // A field without a known type is skipped, and so is a copy without a record to copy from.
  if (type === null || (copied && !from)) return;
  const value = copied ? copiedTo(type, storedPart(from?.[copied])) : fixedValue(text, type);
  const current = Number(storedPart(source.getValue(field)) || 0);
  const isSum = action === "Increase" || action === "Decrease";
  // Both sides are made numbers first, as "5" and "2" would otherwise join to "52". "Decrease"
  // gives 5 + 2 * -1 = 3, and an empty value counts as 0.
  const result = isSum ? current + Number(value || 0) * (action === "Increase" ? 1 : -1) : value;
  // A text like "abc" gives NaN and leaves the field untouched. Null passes as 0 in this check
  // only, so a number field can still be set to null.
  if ((isSum || NUMBER_TYPES.includes(type)) && Number.isNaN(Number(result ?? 0))) {
    return void logger().error(`Source Update: ${field} takes a number, not "${value}". Please correct the mapping!`);
  }
  source.setValue(field, result);
}

function fixedValue(text: string, type: string): string {
  return isDateWord(text) ? meaningFor(type, text) : text;
}

/**
 * The join adds `component_type`, which decides between header and lines. The order by rowid is
 * the order in which changeSources applies the updates.
 */
function readUpdates(salesforceProcessId: string) {
  return execQuery<SourceUpdate & Pick<Row<"SFProcessComponent">, "component_type">>({
    query: `SELECT SFSourceUpdate.*, component_type FROM SFSourceUpdate
      JOIN SFProcessComponent ON SFProcessComponent.Id = target_process_node
      WHERE process_id = ? AND configuration_type = 'Source Update' ORDER BY SFSourceUpdate.rowid`,
    queryBinds: [salesforceProcessId],
  });
}

/** Those that are on the device. */
async function readSources(ids: readonly string[]): Promise<WriteRequest[]> {
  // Ids that belong to no known table drop out here, and each remaining table is read with one
  // query.
  const tables = new Set(ids.flatMap((id) => getTableForId(id) ?? []));
  const found = [...tables].map(async (type) => {
    await shareDescribe(type);
    const Id = ids.filter((id) => getTableForId(id) === type).flatMap(allIdsOf);
    const rows = await execQuery<StoredRow>({ query: selectFrom(type, { Id }) });
    return rows.map((row): WriteRequest => ({ data: OfflineRecord.ofRow(row, type) as RecordData, type }));
  });
  // An id without a row gives no request, and changeSources then passes over the records made from
  // it.
  return (await Promise.all(found)).flat();
}

/**
 * Changes the type only, so it may be used just for data that were created as an OfflineRecord, as
 * in changeSources and readSources.
 */
function recordIn(data: RecordData): OfflineRecord {
  return data as unknown as OfflineRecord;
}
