/** Updates the source records from which a page's own records were created, as configured in the process. */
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
import { type Origin, originIn, type PageOrigins } from "./origins.ts";

/** A record of the page, with the id of the record that it was created from. */
export interface Descendant {
  record: TransactionRecord;
  sourceId?: string;
  isHeader?: boolean;
  /** The section of a line. */
  alias?: string;
  /** The record is no longer on the page, so what it has added to its source is taken back. */
  isRemoved?: boolean;
}

export interface ChangedSource {
  request: WriteRequest;
  /** The records created from this one, with the values that they have given it. */
  origins: Origin[];
}

const OPPOSITES: Partial<Record<SourceUpdate["action"], SourceUpdate["action"]>> = {
  Increase: "Decrease",
  Decrease: "Increase",
};

/** The values that a record gives its source, by row of the office's source updates. */
type Given = Origin["given"];

/**
 * Updates the sources of records as configured in the process, and returns what needs to be written. However often the
 * technician saves, each update is made once, and again only if the copied value has changed. If the save also writes
 * the source itself, the update goes into that request, whose values don't include any updates made since the page was
 * read.
 */
export async function changeSources(
  salesforceProcessId: string,
  descendants: readonly Descendant[],
  saved: readonly WriteRequest[],
  { earlier, update: change }: { earlier: PageOrigins; update: typeof changeSource },
): Promise<ChangedSource[]> {
  const all = await readSourceUpdates(salesforceProcessId);
  const updates = all.filter(({ configuration_type }) => configuration_type === "Source Update");
  if (updates.length === 0) return [];
  const { own, others } = await openSources(descendants, saved);
  const earlierCopies = ({ Id }: RecordData) =>
    earlier.sources.filter((each) => currentIdOf(each.Id) === currentIdOf(Id));
  for (const { data } of own) for (const copy of earlierCopies(data)) countOnFrom(copy, data);
  for (const { data } of others) {
    const [opened] = earlierCopies(data);
    if (opened) rememberAsOpened(recordIn(data), updates, opened);
  }

  const wantedOf = await wishesOf(descendants, updates);
  const sources = [...own, ...others].map((request): ChangedSource => ({ request, origins: [] }));
  const gifts = descendants.flatMap((descendant) => {
    const { record, sourceId, isRemoved } = descendant;
    const source = sources.find(({ request }) => currentIdOf(request.data.Id) === currentIdOf(sourceId));
    if (!source || !sourceId) return [];
    const before = originIn(own.includes(source.request) ? earlier.whenRead : earlier.latest, record)?.given ?? {};
    const wanted = wantedOf(descendant, before);
    source.origins.push({ Id: record.Id!, sourceId, given: wanted, isRemoved });
    return { record, source: recordIn(source.request.data), before, wanted };
  });
  // in the configured order, since an update may build on an earlier one
  for (const [place, update] of updates.entries()) {
    for (const { record, source, before, wanted } of gifts) {
      if (wanted[place] === before[place]) continue;
      const action = OPPOSITES[update.action];
      // if a value was simply set, the one before it is unknown
      if (place in before && action) {
        change({ [update.target_field_name]: before[place] }, source, { ...update, action });
      }
      if (place in wanted) change(record, source, update);
    }
  }
  return sources;
}

/**
 * Returns the sources that the technician may change: those that the save writes anyway, and others as they are on the
 * device.
 */
async function openSources(
  descendants: readonly Descendant[],
  saved: readonly WriteRequest[],
): Promise<Record<"own" | "others", WriteRequest[]>> {
  const ids = new Set(descendants.map(({ sourceId }) => currentIdOf(sourceId)).filter((id) => id !== undefined));
  const own = saved.filter(({ data }) => ids.has(currentIdOf(data.Id) ?? ""));
  for (const request of own) request.data = new OfflineRecord(request.data, request.type) as RecordData;
  const others = await readSources([...ids].filter((id) => !own.some(({ data }) => currentIdOf(data.Id) === id)));
  const open = async (requests: WriteRequest[]) => {
    const mayChange = await Promise.all(
      requests.map(async ({ data, type }) => {
        await new Promise<void>((go) => recordIn(data).onReady(() => go()));
        return hasRight("updateable", data.Id, await shareDescribe(type));
      }),
    );
    return requests.filter((_, index) => mayChange[index]);
  };
  return { own: await open(own), others: await open(others) };
}

/**
 * Returns a function that works out which values a record gives its source. `before` has the values that it has already
 * given.
 */
async function wishesOf(
  descendants: readonly Descendant[],
  updates: readonly SourceUpdate[],
): Promise<(descendant: Descendant, before: Given) => Given> {
  const types = [...new Set(descendants.map(({ record }) => record.attributes?.type ?? ""))];
  const fieldSets = new Map(
    await Promise.all(
      types.map(async (type) => [type, await withFallback(FieldSet.getFieldSet(type), () => undefined)] as const),
    ),
  );
  const isHidden = (record: TransactionRecord, field: string) =>
    getFieldValue(record, field) === undefined &&
    !fieldSets.get(record.attributes?.type ?? "")?.getConfiguredField(field);
  const isMeantFor = ({ isHeader = false, alias }: Descendant, update: SourceUpdate) => {
    const { component_type, layout_id, source_field_name: field } = update;
    if (isHeader || component_type === "TARGET") return isHeader && component_type === "TARGET";
    // updates configured for other sections also apply to a line, unless its own section has one for the same field:
    // nothing should count twice
    return layout_id === alias || !updates.some((each) => each.layout_id === alias && each.source_field_name === field);
  };
  return (descendant, before) => {
    const { record, isRemoved } = descendant;
    if (isRemoved) return {};
    const wanted = { ...before };
    for (const [place, update] of updates.entries()) {
      const copied = update.target_field_name;
      // the value of a hidden field is unknown here
      if (!isMeantFor(descendant, update) || (copied && isHidden(record, copied))) continue;
      wanted[place] = copied ? String(storedPart(getFieldValue(record, copied)) ?? "") : "";
    }
    return wanted;
  };
}

/** Applies one configured update in memory. Without a record to copy from, only fixed values are set. */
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

/** Reads those of the sources that are on the device. */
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
