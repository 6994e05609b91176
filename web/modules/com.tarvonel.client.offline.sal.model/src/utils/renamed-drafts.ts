/**
 * Drafts, and what is noted of formulas, follow new records to the ids that the server has given them: in their keys, and
 * in what they hold.
 */
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { DRAFT } from "./draft.ts";
import { deleteFrom, update } from "./statements.ts";
import { CLOSED_FIELDS } from "./sync-data/closed-fields.ts";
import { COMPUTED_FIELDS } from "./sync-data/computed-fields.ts";

/** Where the cache holds any of it. */
export const IS_ABOUT_RECORD = [DRAFT, COMPUTED_FIELDS, CLOSED_FIELDS]
  .map((begin) => `key LIKE '${begin}%'`)
  .join(" OR ");

interface Renamed {
  localId: string;
  serverId: string;
}

/** What the technician has gone on writing under the new id meanwhile is the newer one. */
export function renamedDrafts(inserted: readonly Renamed[], drafts: readonly string[]): Sql[] {
  const serverIds = new Map(inserted.map(({ localId, serverId }) => [localId, serverId]));
  return drafts.flatMap((key) => {
    const renamed = key.replace(/[^.]+/g, (part) => serverIds.get(part) ?? part);
    if (renamed === key) return [];
    const isFree = `NOT EXISTS (SELECT 1 FROM ClientCache WHERE key = ${sqlLiteral(renamed)})`;
    return [`${update("ClientCache", { key: renamed }, { key })} AND ${isFree}`, deleteFrom("ClientCache", { key })];
  });
}

export function renamingInDrafts({ localId, serverId }: Renamed): Sql {
  const [from, to] = [localId, serverId].map((id) => sqlLiteral(JSON.stringify(id)));
  return `UPDATE ClientCache SET value = replace(value, ${from}, ${to}) WHERE ${IS_ABOUT_RECORD}`;
}
