import type { Entry } from "#org/service/envelope";
import type { RecordSet } from "#org/service/record-set";

/** Names records by object: those to fetch, and for some objects all those that belong on the device. */
export function namedRecords(toFetch: RecordSet, toHold: Iterable<[object: string, ids: string[]]> = []): Entry[] {
  const held = new Map(toHold);
  const objects = new Map([...Array.from(held.keys(), (object): [string, string[]] => [object, []]), ...toFetch.ids()]);
  return Array.from(objects, ([object, ids]) => ({
    key: "Object_Name",
    value: object,
    valueMap: [
      { key: "Fields", value: idList(ids) },
      ...(held.has(object) ? [{ key: "REC_IDS", value: idList(held.get(object)!) }] : []),
    ],
  }));
}

function idList(ids: string[]): string {
  return JSON.stringify(ids.map((Id) => ({ Id })));
}
