import type { UploadBody, UploadCollection, UploadEntry, UploadRequest } from "./run-state.ts";

const OWN_ENTRIES = ["SYNC_TIME_STAMP", "PUT_INSERT_TIME"];

/** One part for all requests of a step. Of those that begin with the same object only the first goes in this pass. */
export function mergeCollection(stored?: UploadCollection, isInsert = false): UploadBody | undefined {
  const first = new Map<unknown, UploadRequest>();
  for (const request of stored?.requestCollection ?? []) {
    const object = request.data.valueMap[0]?.value;
    if (object && !first.has(object)) first.set(object, request);
  }
  const requests = [...first.values()];
  const ordered = isInsert ? [...ledBy("Parent_Object", requests), ...ledBy("Child_Object", requests)] : requests;
  if (!ordered[0]) return undefined;
  return { ...ordered[0].data, valueMap: ordered.flatMap(({ data }) => data.valueMap) };
}

/** What the technician insists on travels with the other updates. */
export function mergeUpdates(updates?: UploadRequest, overrides?: UploadRequest): UploadBody | undefined {
  if (!updates || !overrides) return (updates ?? overrides)?.data;
  const further = overrides.data.valueMap.filter(({ key = "" }) => !OWN_ENTRIES.includes(key));
  return { ...updates.data, valueMap: [...updates.data.valueMap, ...further] };
}

export function partOf(key: string, body: UploadBody, value: string | undefined, time?: string): UploadEntry {
  const stamp = { key: "SYNC_TIME_STAMP", value: time };
  const valueMap = [stamp, ...body.valueMap.filter((entry) => entry.key !== stamp.key)];
  return { key, lstInternal_Request: [{ ...body, value, valueMap }] };
}

function ledBy(key: string, requests: UploadRequest[]): UploadRequest[] {
  return requests.filter(({ data }) => data.valueMap[0]?.key === key);
}
