import { KLOR } from "#lib/utils";
import type { ValueMapEntry } from "../api.ts";
import type { UploadBody, UploadEntry, UploadPart } from "./run-state.ts";

/** A record in an upload request, and the part of the request that contains it. */
export interface Upload {
  part: string;
  id: string;
  /** Set for a change without its former values. The server objects to it if others have changed anything in the record. */
  isWhole?: boolean;
}

/** The request with these parts. The org also answers with what has changed since the time. */
export function requestWith(
  parts: readonly (readonly [part: UploadPart, entries: UploadEntry[]])[],
  { time, clientId }: { time?: string; clientId?: string },
): UploadBody {
  const stamp = { key: "SYNC_TIME_STAMP", value: time };
  const uploads = parts.map(([key, entries]): UploadEntry => {
    const body = { eventType: "SYNC", eventName: key, value: clientId, valueMap: [stamp, ...entries] };
    return { key, lstInternal_Request: [body] };
  });
  const valueMap = [{ key: "LAST_SYNC_TIME", value: time }, stamp, ...uploads];
  return { eventType: "SYNC", eventName: "ONE_CALL_SYNC", value: clientId, values: [], valueMap };
}

export function uploadsIn({ valueMap }: UploadBody): Upload[] {
  return valueMap.flatMap(({ key = "", lstInternal_Request: [body] = [] }) => {
    const lists = body?.valueMap.flatMap(({ valueMap: [fields] = [] }) => fields ?? []) ?? [];
    return lists.flatMap((fields) => {
      const isWhole = key === "PUT_UPDATE" && !fields.valueMap?.some(isBefore);
      return recordsIn(fields).map((record) => ({ part: key, id: idOf(record), isWhole }));
    });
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

/** The id of a record in a request. A deletion consists of just the id. */
function idOf({ key, value }: ValueMapEntry): string {
  return key ? KLOR.toObject<{ Id: string }>(String(value)).Id : String(value);
}
