import { KLOR } from "#lib/utils";
import type { ValueMapEntry } from "../api.ts";
import type { UploadBody, UploadEntry } from "./run-state.ts";

/** A record in an upload request, and the part of the request that contains it. */
export interface Upload {
  part: string;
  id: string;
  /** Set for a change without its former values. The server objects to it if others have changed anything in the record. */
  isWhole?: boolean;
}

export function uploadsIn({ valueMap }: UploadBody): Upload[] {
  return valueMap.flatMap(({ key = "", lstInternal_Request: [body] = [] }) => uploadsOf(key, body?.valueMap ?? []));
}

/** The records in the entries of one part. */
export function uploadsOf(part: string, entries: readonly UploadEntry[]): Upload[] {
  const lists = entries.flatMap(({ valueMap: [fields] = [] }) => fields ?? []);
  return lists.flatMap((fields) => {
    const isWhole = part === "PUT_UPDATE" && !fields.valueMap?.some(isBefore);
    return recordsIn(fields).map((record) => ({ part, id: idOf(record), isWhole }));
  });
}

/** The same request with only these records. */
export function withOnly(request: UploadBody, uploads: readonly Upload[]): UploadBody {
  const ids = new Set(uploads.map(({ id }) => id));
  const valueMap = request.valueMap.flatMap((part): UploadEntry[] => {
    const [body] = part.lstInternal_Request ?? [];
    if (!body) return [part];
    const entries = body.valueMap.flatMap((entry) => (entry.valueMap ? objectWithOnly(entry, ids) : [entry]));
    const isEmpty = entries.every((entry) => !entry.valueMap);
    return isEmpty ? [] : [{ ...part, lstInternal_Request: [{ ...body, valueMap: entries }] }];
  });
  return { ...request, valueMap };
}

/** Keeps only these records of an object, and their entries in the `BEFORE_SAVE` list. */
function objectWithOnly(object: UploadEntry, ids: ReadonlySet<string>): UploadEntry[] {
  const [fields] = object.valueMap as [ValueMapEntry];
  const records = recordsIn(fields);
  const kept = records.filter((record) => ids.has(idOf(record)));
  if (kept.length === 0) return [];
  const before = (fields.valueMap ?? []).filter(isBefore).map(({ key, values = [] }) => {
    return { key, values: values.filter((_, at) => kept.includes(records[at]!)) };
  });
  return [{ ...object, valueMap: [{ ...fields, valueMap: [...kept, ...before] }] }];
}

function recordsIn({ valueMap = [] }: ValueMapEntry): ValueMapEntry[] {
  return valueMap.filter((entry) => !isBefore(entry));
}

function isBefore({ key }: ValueMapEntry): boolean {
  return key === "BEFORE_SAVE";
}

/** The id of a record in a request. A deletion consists of just the id, and a new record is named by its id. */
function idOf({ key, value }: ValueMapEntry): string {
  return key ? (KLOR.toObject<{ Id?: string }>(String(value)).Id ?? key) : String(value);
}
