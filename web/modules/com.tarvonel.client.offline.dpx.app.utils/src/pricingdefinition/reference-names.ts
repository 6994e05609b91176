/*
 * Looks up on the device the name behind each filled reference field of a work order. The field
 * descriptions say which object a reference points to, and the fields are grouped by that object,
 * so that one query per object is enough. The names found are then spread over the fields again. A
 * field whose record or name field can't be found is left out of the result.
 */
import { packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { shareFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { read } from "./read.ts";

/** The names of the records that a work order refers to, by field. Conditions compare these names instead of ids. */
export async function readReferenceNames(
  order: Row<"ZAVAZ__Service_Order__c"> | undefined,
): Promise<{ key: string; value: string }[]> {
  if (!order) return [];
  const values = order as unknown as Record<string, string | null>;
  const fieldsByObject = new Map<string, string[]>();
  for (const { name, type, referenceTo } of await shareFields(packageName("Service_Order__c"))) {
    if (type !== "reference" || !values[name]) continue;
    // An owner is looked up among the users, whatever its description lists. Other references use
    // the first object listed.
    const object = name === "OwnerId" ? "User" : (referenceTo?.[0] ?? "");
    fieldsByObject.set(object, [...(fieldsByObject.get(object) ?? []), name]);
  }
  const names = await Promise.all(
    Array.from(fieldsByObject, async ([object, fields]) => {
      const named = await readNames(
        object,
        fields.map((field) => values[field]!),
      );
      // Several fields may hold the same id, so the result is built by field, not by row: one user
      // row can give two entries.
      return fields.flatMap((field) => {
        const value = named.get(values[field]!);
        return value === undefined ? [] : [{ key: field, value }];
      });
    }),
  );
  return names.flat();
}

async function readNames(object: string, ids: string[]): Promise<Map<string, string>> {
  const nameField = (await shareFields(object)).find((field) => field.nameField)?.name;
  if (!nameField) return new Map();
  const query = sql`SELECT Id, ${sqlName(nameField)} AS name FROM ${sqlName(object)} WHERE Id IN (${ids})`;
  const rows = await read<{ Id: string; name: string }>(query);
  return new Map(rows.map(({ Id, name }) => [Id, name]));
}
