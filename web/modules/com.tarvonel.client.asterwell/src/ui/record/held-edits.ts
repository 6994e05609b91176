/**
 * What is being typed, or kept from being stored by the rules, waits here, by record: the power may go before it can be
 * saved.
 */

import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { DRAFT, keysOfDrafts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";

/** By field: what the record held when it was read, and what it shall hold. */
type HeldEdit = Record<string, [known: Values[string], edited: Values[string]]>;

const OWN = "EXPLORER.";
const keyOf = (id: string) => DRAFT + OWN + currentIdOf(id);

/** The ids of all records for which something waits. */
export async function heldRecords(): Promise<string[]> {
  return (await keysOfDrafts(OWN)).map((key) => key.slice(OWN.length));
}

/** A page may still refer to a new record by the device's id, which the next start doesn't know any more. */
export async function holdEdit(id: string, edit: HeldEdit): Promise<void> {
  const current = (value: Values[string]) => (typeof value === "string" ? currentIdOf(value) : value);
  const fields = Object.entries(edit).map(([name, values]) => [name, values.map(current)]);
  await Cache.writeObjectToDBCache(keyOf(id), Object.fromEntries(fields));
}

export async function forgetHeldEdit(id: string): Promise<void> {
  await Cache.deleteFromDBCache(keyOf(id));
}

/** What was read then comes with it: where others have changed the very same since, the technician is asked. */
export async function readHeldEdit(row: StoredRecord): Promise<{ known: Values; edited: Values } | undefined> {
  const held = await Cache.readObjectFromDBCache<HeldEdit>(keyOf(row.Id));
  if (!held) return undefined;
  const pick = (at: 0 | 1) => Object.fromEntries(Object.entries(held).map(([name, values]) => [name, values[at]]));
  return { known: pick(0), edited: pick(1) };
}
