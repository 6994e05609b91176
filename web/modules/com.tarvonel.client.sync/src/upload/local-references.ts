import { KLOR } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { isDescribed, type SyncRecords } from "../sync-step/change-log.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";

/** For each record that is about to go up, the ids of the new records that it refers to. */
export type References = Record<string, string[]>;

interface Described {
  name: string;
  fields: readonly { name: string; type?: string | null }[];
}

/** The fields that refer to other records. Some are plain texts to the org. */
export function referenceFields({ name, fields }: Described): string[] {
  const texts: Record<string, string> = {
    [KLOR.getCustomObjectName("Checklist")]: KLOR.getCustomObjectName("What_Id"),
    [KLOR.getCustomObjectName("KLOR_Event")]: KLOR.getCustomObjectName("WhatId"),
    Event: "WhatId",
    [KLOR.getCustomObjectName("SM_IB_Attributes_History")]: KLOR.getCustomObjectName("SM_Instance_Template_Id"),
  };
  return fields.filter((field) => field.type === "reference" || field.name === texts[name]).map((field) => field.name);
}

/** A reference to a record that has no id from the server yet. */
export interface NamedRecord {
  localId: string;
  object: string;
  field: string;
  recId: string;
}

export type Read = <Found extends object>(query: Sql) => PromiseLike<Found[]>;

/** Finds all references to records that have no id from the server yet. Only unsent records can hold any. */
export async function readReferences(read: Read): Promise<NamedRecord[]> {
  const objects = await read<{ object_name: string }>(sql`SELECT object_name FROM SFObjectDescribe
    WHERE key_prefix COLLATE BINARY IN (SELECT substr(Id, 1, 3) FROM (${UNSENT_IDS_OF_APPLICATION}))`);
  const references = objects.map(async ({ object_name: object }) => {
    const fields = referenceFields(await shareDescribe(object));
    if (fields.length === 0) return [];
    const isNamed = fields.map((field) => sql`${sqlName(field)} LIKE '%local_%'`);
    const query = sql`SELECT ${["Id", ...fields].map(sqlName)} FROM ${sqlName(object)}
      WHERE Id IN (${UNSENT_IDS_OF_APPLICATION}) AND (${joined(isNamed, " OR ")})`;
    return (await read<SyncRecord>(query)).flatMap((record) =>
      fields
        .filter((field) => isLocalId(String(record[field])))
        .map((field) => ({ object, field, recId: String(record["Id"]), localId: String(record[field]) })),
    );
  });
  return (await Promise.all(references)).flat();
}

/** Puts new ids into references. If the technician has put something else into a field meanwhile, the field stays as it is. */
export function replacingReferences(references: readonly NamedRecord[], ids: Readonly<Record<string, string>>): Sql[] {
  const named = references.filter(({ localId }) => Object.hasOwn(ids, localId));
  // one statement replaces an id in all records that hold it in the same field
  const places = new Map(named.map((place) => [`${place.object}.${place.field}.${place.localId}`, place]));
  return Array.from(places.values(), ({ object, field, localId }) =>
    update<string>(object, { [field]: ids[localId]! }, { [field]: localId }),
  );
}

/** Adds the new records that these records refer to. Deleted records have no values, and are left out. */
export function noteReferences(
  { records, describe }: Pick<SyncRecords, "records" | "describe">,
  references: References,
) {
  for (const [id, record] of Object.entries(records)) {
    const object = describe[id.slice(0, 3)];
    if (!isDescribed(object) || !record["Id"]) continue;
    const locals = Object.entries(record).filter(([, value]) => typeof value === "string" && isLocalId(value));
    const fields = locals.length > 0 ? referenceFields(object) : [];
    references[id] = locals.flatMap(([field, value]) => (fields.includes(field) ? String(value) : []));
  }
}

/** Whether a record is about to go up, and to get its id from the server. */
export function isNewcomer(id: unknown, references: References): boolean {
  return isLocalId(String(id)) && String(id) in references;
}
