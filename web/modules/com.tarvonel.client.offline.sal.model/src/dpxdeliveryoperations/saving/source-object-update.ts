/** What a process changes in the records that its own are made from. */
import { withFallback } from "#lib/utils";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { copiedTo, isDateWord, meaningFor } from "../../utils/data/mapping/date-words.ts";
import { getFieldValue } from "../../utils/data/mapping/object-mapping.ts";
import {
  changeField,
  readSourceUpdates,
  rememberAsOpened,
  type SourceUpdate,
} from "../../utils/data/mapping/source-update.ts";
import { type RecordData, storedPart } from "../../utils/data/writing/column-values.ts";
import type { StoredRow } from "../../utils/data/writing/compare-rows.ts";
import type { WriteRequest } from "../../utils/data/writing/write-record.ts";
import { shareDescribe } from "../../utils/meta-data/describes.ts";
import { getTableForId } from "../../utils/meta-data/object-maps.ts";
import { hasRight } from "../../utils/meta-data/rights.ts";
import { FieldSet } from "../../utils/records/field-set.ts";
import { OfflineRecord } from "../../utils/records/record.ts";
import { selectFrom } from "../../utils/statements.ts";
import { countOnFrom } from "../../utils/sync-data/counted-fields.ts";
import { allIdsOf, currentIdOf } from "../../utils/sync-data/open-records.ts";
import { execQuery } from "../query.ts";
import { type Origin, originIn } from "./origins.ts";

/** A record of the page, with the id of the one that it is made from. */
export interface Descendant {
  record: TransactionRecord;
  sourceId?: string;
  isHeader?: boolean;
  /** The section of a line. */
  alias?: string;
  /** What it has added to its source goes with it. */
  isRemoved?: boolean;
}

export interface ChangedSource {
  request: WriteRequest;
  /** Of the records that are made from it. */
  origins: Origin[];
}

const OPPOSITES: Partial<Record<SourceUpdate["action"], SourceUpdate["action"]>> = {
  Increase: "Decrease",
  Decrease: "Increase",
};

/**
 * Changes the sources of records as the process wants it, and answers what is to be written of them. Each change comes once,
 * however often the technician saves, and again only if it copies another value. Where the save writes such a record itself,
 * the change goes into that request, which knows of nothing that was given since the page has read it.
 */
export async function changeSources(
  salesforceProcessId: string,
  descendants: readonly Descendant[],
  saved: readonly WriteRequest[],
  earlier: { latest: Origin[]; whenRead: Origin[]; sources: RecordData[] },
): Promise<ChangedSource[]> {
  const all = await readSourceUpdates(salesforceProcessId);
  const updates = all.filter(({ configuration_type }) => configuration_type === "Source Update");
  if (updates.length === 0) return [];
  const ids = new Set(descendants.map(({ sourceId }) => currentIdOf(sourceId)).filter((id) => id !== undefined));
  const own = saved.filter(({ data }) => ids.has(currentIdOf(data.Id) ?? ""));
  for (const request of own) request.data = new OfflineRecord(request.data, request.type) as RecordData;
  const others = await readSources([...ids].filter((id) => !own.some(({ data }) => currentIdOf(data.Id) === id)));
  const describes = new Map(
    await Promise.all([...own, ...others].map(async ({ type }) => [type, await shareDescribe(type)] as const)),
  );
  const sources = [...own, ...others]
    .filter(({ data, type }) => hasRight("updateable", data.Id, describes.get(type)))
    .map((request): ChangedSource => ({ request, origins: [] }));
  await Promise.all(
    sources.map(({ request }) => new Promise<void>((go) => recordIn(request.data).onReady(() => go()))),
  );

  const earlierCopies = ({ Id }: RecordData) =>
    earlier.sources.filter((each) => currentIdOf(each.Id) === currentIdOf(Id));
  for (const { data } of own) for (const saved of earlierCopies(data)) countOnFrom(saved, data);
  for (const { data } of others) {
    const [opened] = earlierCopies(data);
    if (opened) rememberAsOpened(recordIn(data), updates, opened);
  }

  const types = [...new Set(descendants.map(({ record }) => record.attributes?.type ?? ""))];
  const fieldSets = new Map(
    await Promise.all(
      types.map(async (type) => [type, await withFallback(FieldSet.getFieldSet(type), () => undefined)] as const),
    ),
  );
  const isHidden = (record: TransactionRecord, field: string) =>
    getFieldValue(record, field) === undefined &&
    !fieldSets.get(record.attributes?.type ?? "")?.getConfiguredField(field);

  // a section's lines also follow what is said of others, unless it has its own say on that field: nothing counts twice
  const isMeantFor = (alias: string | undefined, { layout_id, source_field_name: field }: SourceUpdate) =>
    layout_id === alias || !updates.some((each) => each.layout_id === alias && each.source_field_name === field);

  const heirs = descendants.flatMap(({ record, sourceId, isHeader = false, alias, isRemoved }) => {
    const source = sources.find(({ request }) => currentIdOf(request.data.Id) === currentIdOf(sourceId));
    if (!source || !sourceId) return [];
    const given = { ...originIn(own.includes(source.request) ? earlier.whenRead : earlier.latest, record)?.given };
    source.origins.push({ Id: record.Id!, sourceId, given, isRemoved });
    return { record, isHeader, alias, isRemoved, given, changed: recordIn(source.request.data) };
  });
  for (const [place, update] of updates.entries()) {
    for (const { record, isHeader, alias, isRemoved, given, changed } of heirs) {
      if (isHeader !== (update.component_type === "TARGET")) continue;
      if (!isHeader && !isRemoved && !isMeantFor(alias, update)) continue;
      const { action, target_field_name: copied } = update;
      if (copied && !isRemoved && isHidden(record, copied)) continue; // nobody here knows what it holds
      const value = copied ? String(storedPart(getFieldValue(record, copied)) ?? "") : "";
      if (given[place] === value && !isRemoved) continue;
      const takingBack = OPPOSITES[action];
      if (place in given && takingBack)
        changeSource({ [copied]: given[place] }, changed, { ...update, action: takingBack });
      if (isRemoved) {
        delete given[place];
        continue;
      }
      changeSource(record, changed, update);
      given[place] = value;
    }
  }
  return sources;
}

/** Applies one line of the configuration, in memory. Without a record to copy from only fixed values count. */
export function changeSource(
  from: Readonly<Record<string, unknown>> | undefined,
  source: OfflineRecord,
  update: Omit<SourceUpdate, "component_type" | "layout_id">,
): void {
  const { target_field_name: copied, display_value: text } = update;
  if (copied && !from) return;
  changeField(source, update, (type) => {
    if (copied) return copiedTo(type, storedPart(getFieldValue(from!, copied)));
    return isDateWord(text) ? meaningFor(type, text) : copiedTo(type, text);
  });
}

/** Those that are on the device. */
async function readSources(ids: readonly string[]): Promise<WriteRequest[]> {
  const tables = new Set(ids.flatMap((id) => getTableForId(id) ?? []));
  const found = [...tables].map(async (type) => {
    await shareDescribe(type);
    const Id = ids.filter((id) => getTableForId(id) === type).flatMap(allIdsOf);
    const rows = await execQuery<StoredRow>({ query: selectFrom(type, { Id }) });
    return rows.map((row): WriteRequest => ({ data: OfflineRecord.ofRow(row, type) as RecordData, type }));
  });
  return (await Promise.all(found)).flat();
}

function recordIn(data: RecordData): OfflineRecord {
  return data as unknown as OfflineRecord;
}
