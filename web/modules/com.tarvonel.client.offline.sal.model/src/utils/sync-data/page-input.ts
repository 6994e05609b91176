/**
 * The input of a page that was closed before it was saved. If the technician has since changed the same record
 * elsewhere, that change is newer. It is noted beside the input, since after a sync it would look like somebody else's
 * change.
 */
import { type Sql, sql } from "#lib/utils/sql";
import { DRAFT } from "../draft.ts";
import type { Change, FieldValues } from "./change.ts";

/** The prefix of the keys of such drafts. */
export const PAGE_INPUT = "PAGE_INPUT.";

/** By record: the values that the technician has saved elsewhere since the page's input was stored. */
export type ChangedSince = Record<string, FieldValues>;

export function notingChangedSince(changes: readonly Change[]): Sql[] {
  const saved = changes.flatMap(({ Id, newValues }) => {
    const { Id: _, ...values } = newValues ?? {};
    const filled = Object.entries(values).map(([field, value]) => [field, value ?? ""]); // null would remove the field
    return filled.length > 0 ? [[Id, Object.fromEntries(filled)]] : [];
  });
  if (saved.length === 0) return [];
  const concerned = sql`SELECT json_group_object(saved.key, json(saved.value))
    FROM json_each(${JSON.stringify(Object.fromEntries(saved))}) AS saved WHERE instr(input.value, saved.key) > 0`;
  const earlier = sql`coalesce(json_extract(value, '$.changedSince'), '{}')`;
  // each save runs this: LIKE finds the few drafts by the keys' index, which GLOB can't use
  return [
    sql`UPDATE ClientCache AS input SET value = json_set(value, '$.changedSince', json_patch(${earlier}, (${concerned})))
      WHERE key LIKE ${`${DRAFT}${PAGE_INPUT}%`}`,
  ];
}
