/*
 * Stores one page of the uploaded records and answers with pairs of local id and org id, grouped
 * by object. The insert book links the steps: it recognizes records that were stored before, and
 * it supplies the org ids for references between new records. A refused record goes to the
 * outcome, and the others are still stored.
 */
import { objectOf } from "#org/crm/objects";
import { now, syncTime } from "#org/crm/times";
import type { Entry, Reply, SyncRequest } from "#org/service/envelope";
import type { Call } from "#org/service/sync-event";
import { Outcome } from "#org/service/uploads/outcome";

interface NewRecord {
  object: string;
  localId: string;
  text: string;
}

/** Stores the records that were made on the device, and returns their new ids. */
export function insertRecords({ valueMap = [] }: SyncRequest, { crm, state }: Call, start: number): Reply {
  const book = state.insertBook;
  const outcome = new Outcome();
  const ids = new Map<string, Entry[]>();
  // Sorted before the page is cut, so that a record on a later page refers to ones that already
  // had their turn.
  const records = inOrder(newRecords(valueMap));
  const end = start + state.switches.pageSize;
  for (const { object, localId, text } of records.slice(start, end)) {
    outcome.attempt(localId, () => {
      // An id that already belongs to the org is answered with itself, and nothing is inserted.
      const isKnown = !localId.includes("_local_") && objectOf(localId) !== undefined;
      const id = isKnown ? localId : (book.find(crm.author, localId) ?? insert(object, localId, text));
      if (!ids.has(object)) ids.set(object, []);
      ids.get(object)!.push({ key: localId, value: id });
    });
  }
  const inserted = Array.from(ids, ([object, pairs]) => ({ key: "Parent_Object", value: object, valueMap: pairs }));
  const time = { key: "PUT_INSERT_TIME", value: syncTime(now()) };
  // With 250 records and a page size of 100, starts of 0 and 100 give "100" and "200"; a start of
  // 200 gives none, which ends the upload.
  const next = end < records.length ? [{ key: "LAST_INDEX", value: String(end) }] : [];
  return { valueMap: [time, ...inserted, ...outcome.entries(), ...next] };

  function insert(object: string, localId: string, text: string): string {
    const { Id } = crm.insert(object, JSON.parse(book.translate(crm.author, text)));
    // Noted only after the insert has succeeded, so a refused record is tried again when the
    // device resends it.
    book.note(crm.author, localId, Id);
    return Id;
  }
}

function newRecords(objects: Entry[]): NewRecord[] {
  return ["Parent_Object", "Child_Object"].flatMap((kind) =>
    objects
      .filter(({ key }) => key === kind)
      .flatMap(({ value: object, valueMap: [fields] = [] }) =>
        (fields?.valueMap ?? []).map(({ key: localId = "", value: text }) => ({
          object: String(object),
          localId,
          text: String(text),
        })),
      ),
  );
}

/** Sorts the records so that each comes after those that it refers to. Those that refer to each other come in any order. */
function inOrder(records: NewRecord[]): NewRecord[] {
  const byId = new Map(records.map((record) => [record.localId, record]));
  const ordered: NewRecord[] = [];
  const place = (record: NewRecord) => {
    // Taking the record out before following its references ends circles, and places a repeated
    // local id only once.
    if (!byId.delete(record.localId)) return;
    for (const [, id] of record.text.matchAll(/"([^"]*_local_[^"]*)"/g)) if (byId.has(id!)) place(byId.get(id!)!);
    ordered.push(record);
  };
  for (const record of records) place(record);
  return ordered;
}
