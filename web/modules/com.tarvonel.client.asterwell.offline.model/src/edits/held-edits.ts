/**
 * Stores changes, by record, that are still being typed or that the rules don't allow yet, since the power may fail before they
 * can be saved.
 */

import type { Sql } from "#lib/utils/sql";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { DRAFT, keysOfDrafts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { StoredRecord } from "../records.ts";
import type { Values } from "../requests.ts";
import { currentIdOf } from "./change-log.ts";

/** For each field, the value that was read and the edited one. */
export type HeldEdit = Record<string, [known: Values[string], edited: Values[string]]>;

const OWN = "EXPLORER.";
const keyOf = (id: string) => DRAFT + OWN + currentIdOf(id);

/** The ids of all records with stored changes. */
export async function heldRecords(): Promise<string[]> {
  return (await keysOfDrafts(OWN)).map((key) => key.slice(OWN.length));
}

export async function holdEdit(id: string, edit: HeldEdit): Promise<void> {
  await Cache.writeObjectToDBCache(keyOf(id), withCurrentIds(edit));
}

/**
 * The statements that leave only this edit in the cache. Run them in the transaction that saves the rest: if the power went in
 * between, saved values would be taken for unsaved ones, and later replace what others have entered since.
 */
export function holdingOnly(id: string, edit: HeldEdit): Sql[] {
  if (Object.keys(edit).length === 0) return [deleteFrom("ClientCache", { key: keyOf(id) })];
  return caching(keyOf(id), JSON.stringify(withCurrentIds(edit)));
}

/** Replaces the device's ids of new records with the server's, since they are forgotten at the next start. */
function withCurrentIds(edit: HeldEdit): HeldEdit {
  const current = (value: Values[string]) => (typeof value === "string" ? currentIdOf(value) : value);
  const fields = Object.entries(edit).map(([name, values]) => [name, values.map(current)]);
  return Object.fromEntries(fields);
}

export async function forgetHeldEdit(id: string): Promise<void> {
  await Cache.deleteFromDBCache(keyOf(id));
}

/**
 * Returns the changes with the values that were read then. If others have changed the same fields since, the technician is
 * asked.
 */
export async function readHeldEdit(row: StoredRecord): Promise<{ known: Values; edited: Values } | undefined> {
  const held = await Cache.readObjectFromDBCache<HeldEdit>(keyOf(row.Id));
  if (!held) return undefined;
  const pick = (at: 0 | 1) => Object.fromEntries(Object.entries(held).map(([name, values]) => [name, values[at]]));
  return { known: pick(0), edited: pick(1) };
}
