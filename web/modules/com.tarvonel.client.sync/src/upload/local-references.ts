import { KLOR } from "#lib/utils";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { isDescribed, type SyncRecords } from "../syncevent/change-log.ts";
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

function localReferencesOf(record: SyncRecord, object: ReducedDescribe): [localId: string, field: string][] {
  const locals = Object.entries(record).filter(([, value]) => typeof value === "string" && isLocalId(value));
  if (locals.length === 0) return [];
  const references = referenceFields(object);
  return locals.filter(([field]) => references.includes(field)).map(([field, value]) => [value as string, field]);
}

function note(references: ReferenceMap, localId: string, item: ReferenceMap[string][number]): void {
  const items = references[localId] ?? [];
  references[localId] = items;
  if (!items.some((known) => JSON.stringify(known) === JSON.stringify(item))) items.push(item);
}
