/**
 * What a record held when it was read, so that a save touches nothing but what has changed since: somebody else may have
 * changed the rest. The row lies in the record's attributes, where it survives the copies that transactions make.
 */
import type { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import type { FieldValues } from "../sync-data/change.ts";
import { allIdsOf, currentIdOf } from "../sync-data/open-records.ts";
import type { RecordData } from "./column-values.ts";
import type { StoredRow } from "./compare-rows.ts";

interface AsRead {
  /** Tells this reading of the record from all others. */
  reading: number;
  row: StoredRow;
}

let latestReading = Date.now();

/**
 * What this page has saved since: by reading, since the copies of a record don't hear of it, and by id for pages on which the
 * record was made. These show nothing of what has been changed elsewhere.
 */
const saved = new Map<number | string, FieldValues>();

export function rememberRow({ attributes }: Pick<DataRecord, "attributes">, row: StoredRow): void {
  attributes["asRead"] = { reading: ++latestReading, row } satisfies AsRead;
}

/** The row that the record's values began with; nothing when nobody knows it. */
export function knownRow(data: RecordData): FieldValues | undefined {
  const asRead = asReadOf(data);
  if (!asRead) return saved.get(madeHere(data.Id) ?? "");
  const since = saved.get(asRead.reading);
  return since ? { ...asRead.row, ...since } : asRead.row;
}

/** The record as if some of its values had been others when it was read. */
export function asIfRead(data: RecordData, values: FieldValues): RecordData {
  const asRead = asReadOf(data);
  if (!asRead) return data;
  const row = { ...asRead.row, ...values } as StoredRow;
  return { ...data, attributes: { ...(data["attributes"] as object), asRead: { ...asRead, row } satisfies AsRead } };
}

/** For whoever saves next, who need not wait until this save has ended. Answers how to take it back if it fails. */
export function rememberSaved(data: RecordData, values: FieldValues, isInsert: boolean): () => void {
  const reading = asReadOf(data)?.reading;
  const id = isInsert ? data.Id : reading === undefined && madeHere(data.Id);
  const keys = [reading, id].flatMap((key) => key || []);
  const before = keys.map((key) => [key, saved.get(key)] as const);
  for (const [key, earlier] of before) saved.set(key, { ...earlier, ...values });
  return () => {
    for (const [key, earlier] of before) earlier ? saved.set(key, earlier) : saved.delete(key);
  };
}

/** A copy that has become another record began with nothing. */
function asReadOf({ Id, attributes }: RecordData): AsRead | undefined {
  const asRead = (attributes as { asRead?: AsRead } | undefined)?.asRead;
  return asRead && currentIdOf(String(asRead.row["Id"])) === currentIdOf(Id) ? asRead : undefined;
}

function madeHere(recordId = ""): string | undefined {
  return allIdsOf(recordId).find((id) => saved.has(id));
}
