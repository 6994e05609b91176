/**
 * New records get their ids from the server. Drafts and notes about records have to follow: both their keys and their
 * contents hold such ids.
 */
import { joined, type Sql, sql } from "#lib/utils/sql";
import { DRAFT } from "./draft.ts";
import { deleteFrom, update } from "./statements.ts";
import { CLOSED_FIELDS } from "./sync-data/closed-fields.ts";
import { COMPUTED_FIELDS } from "./sync-data/computed-fields.ts";
import { SOLD_WITH } from "./sync-data/sold-parts.ts";

/** Selects the rows of the cache that hold such ids. */
export const IS_ABOUT_RECORD = joined(
  [DRAFT, COMPUTED_FIELDS, CLOSED_FIELDS, SOLD_WITH].map((begin) => sql`key LIKE ${`${begin}%`}`),
  " OR ",
);

interface Renamed {
  localId: string;
  serverId: string;
}

/** The statements that rename drafts. If the technician has gone on typing under the new id, that draft is newer, and stays. */
export function renamingDrafts(inserted: readonly Renamed[], drafts: readonly string[]): Sql[] {
  const serverIds = new Map(inserted.map(({ localId, serverId }) => [localId, serverId]));
  return drafts.flatMap((key) => {
    const renamed = key.replace(/[^.]+/g, (part) => serverIds.get(part) ?? part);
    if (renamed === key) return [];
    const isFree = sql`NOT EXISTS (SELECT 1 FROM ClientCache WHERE key = ${renamed})`;
    return [update("ClientCache", { key: renamed }, { key }, isFree), deleteFrom("ClientCache", { key })];
  });
}

export function renamingInDrafts({ localId, serverId }: Renamed): Sql {
  const [from, to] = [localId, serverId].map((id) => JSON.stringify(id));
  return sql`UPDATE ClientCache SET value = replace(value, ${from}, ${to}) WHERE ${IS_ABOUT_RECORD}`;
}
