import { KLOR } from "#lib/utils";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { SyncRecords } from "../syncevent/change-log.ts";
import type { ReducedDescribe, SyncRecord } from "../syncevent/described-records.ts";
import "#modules/com.tarvonel.client.dpxconsole/src/impl/namespace";

/** A field that holds the id of a record which the server doesn't know. */
export interface LocalReference {
  object: string;
  field: string;
  recId: string;
}

/** By the id on the device: who refers to the record, and whether the record itself is about to be inserted. */
export type ReferenceMap = Record<string, (LocalReference | { isInsert: true })[]>;

interface Described {
  name: string;
  fields: readonly { name: string; type?: string | null }[];
}

/** Some records name the one that they belong to in a field of plain text. */
export function referenceFields({ name, fields }: Described): string[] {
  const texts: Record<string, string> = {
    [KLOR.getCustomObjectName("Checklist")]: KLOR.getCustomObjectName("What_Id"),
    [KLOR.getCustomObjectName("KLOR_Event")]: KLOR.getCustomObjectName("WhatId"),
    Event: "WhatId",
    [KLOR.getCustomObjectName("SM_IB_Attributes_History")]: KLOR.getCustomObjectName("SM_Instance_Template_Id"),
  };
  return fields.filter((field) => field.type === "reference" || field.name === texts[name]).map((field) => field.name);
}

/** Adds what the records refer to, and that they themselves are coming when they are new. */
export function noteReferences(
  { records, describe }: Pick<SyncRecords, "records" | "describe">,
  references: ReferenceMap,
): void {
  for (const [recId, record] of Object.entries(records)) {
    const object = describe[recId.slice(0, 3)];
    if (!isDescribed(object)) continue;
    if (isLocalId(recId) && record["Id"]) note(references, recId, { isInsert: true });
    for (const [localId, field] of localReferencesOf(record, object)) {
      note(references, localId, { object: object.name, field, recId });
    }
  }
}

/**
 * The records that can go now. The others refer to one that is about to be inserted, and go when its new id is known;
 * a record that nobody inserts is not worth waiting for. Records that wait for nothing but each other go together.
 */
export function readyRecords(found: SyncRecords, references: ReferenceMap): string[] {
  const ids = Object.keys(found.records);
  const isComing = (id: string) => references[id]?.some((item) => "isInsert" in item);
  const ready = ids.filter((id) => {
    const object = found.describe[id.slice(0, 3)];
    return (
      !isDescribed(object) || !localReferencesOf(found.records[id]!, object).some(([localId]) => isComing(localId))
    );
  });
  const areAllNew = ids.every(isLocalId);
  return ready.length === 0 && areAllNew ? ids : ready;
}

/** New records each of which refers to the next, and the last one to the first. */
export function circleIn({ records, describe }: Pick<SyncRecords, "records" | "describe">): string[] {
  const next = (id: string) => {
    const object = describe[id.slice(0, 3)]!;
    const references = isDescribed(object) ? localReferencesOf(records[id]!, object) : [];
    return references.map(([localId]) => localId).find((localId) => records[localId]);
  };
  const passed: string[] = [];
  for (let id = Object.keys(records).find(next); id; id = next(id)) {
    if (passed.includes(id)) return passed.slice(passed.indexOf(id));
    passed.push(id);
  }
  return [];
}

/** The records that are not among the incomplete ones and refer to none of them. The others join these. */
export function completeRecords(found: SyncRecords, incomplete: Set<string>): string[] {
  const { records, describe } = found;
  const waits = (id: string) => {
    const object = describe[id.slice(0, 3)]!;
    return isDescribed(object) && localReferencesOf(records[id]!, object).some(([localId]) => incomplete.has(localId));
  };
  const ready = Object.keys(records).filter((id) => !incomplete.has(id));
  const waiting = ready.filter(waits);
  if (waiting.length === 0) return ready;
  for (const id of waiting) incomplete.add(id);
  return completeRecords(found, incomplete);
}

/** The new records that these refer to. */
export function namedBy({ records, describe }: SyncRecords, ids: readonly string[]): string[] {
  return ids.flatMap((id) => {
    const object = describe[id.slice(0, 3)]!;
    return isDescribed(object) ? localReferencesOf(records[id]!, object).map(([localId]) => localId) : [];
  });
}

function localReferencesOf(record: SyncRecord, object: ReducedDescribe): [localId: string, field: string][] {
  const locals = Object.entries(record).filter(([, value]) => typeof value === "string" && isLocalId(value));
  if (locals.length === 0) return [];
  const references = referenceFields(object);
  return locals.filter(([field]) => references.includes(field)).map(([field, value]) => [value as string, field]);
}

function note(references: ReferenceMap, localId: string, item: ReferenceMap[string][number]): void {
  const items = references[localId] ?? [];
  references[localId] = items;
  const isKnown = items.some((known) =>
    "isInsert" in item || "isInsert" in known
      ? "isInsert" in item && "isInsert" in known
      : known.recId === item.recId && known.field === item.field,
  );
  if (!isKnown) items.push(item);
}

function isDescribed(object?: Partial<ReducedDescribe>): object is ReducedDescribe {
  return Boolean(object?.name && object.fields);
}
