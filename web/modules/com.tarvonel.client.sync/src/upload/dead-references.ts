import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import {
  DISCARDED_IDS,
  isAlsoMadeElsewhere,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/dependent-records";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { unsentChecklistsOf } from "../download/belonging-records.ts";
import { TO_SEND } from "../download/take-deletions.ts";
import { trySql } from "../sync-step/device-requests.ts";
import { readChangedLines } from "./completed-orders.ts";
import { deleteHere, goneHere } from "./delete-here.ts";
import { type NamedRecord, replacingReferences } from "./local-references.ts";
import { renamingInValues } from "./remote-ids.ts";
import type { UploadStep } from "./upload-step.ts";

/**
 * Empties references to new records that have been deleted since, because the server would refuse them for good. A field that
 * held another reference before gets that one back. New lines and checklists are deleted with their header, including those
 * that a page has saved at the same moment.
 */
export async function emptyDeadReferences(step: UploadStep, references: readonly NamedRecord[]): Promise<void> {
  const named = [...new Set(references.map(({ localId }) => localId))];
  const dead = await goneHere(step, named, (object) => {
    const isOver = sql`coalesce(value IN (${TO_SEND}), 0) = 0`;
    return isAlsoMadeElsewhere(object) ? sql`${isOver} AND value IN (${DISCARDED_IDS})` : isOver;
  });
  if (dead.length === 0) return;
  const ofDead = (await readChangedLines(step)).filter(({ Id, header }) => isLocalId(Id) && dead.includes(header));
  const lines = new Set(ofDead.map(({ Id }) => Id));
  await deleteHere(step, [...lines, ...(await unsentChecklistsOf(step, dead))]);
  const nothing = Object.fromEntries(dead.map((id) => [id, ""]));
  const queryArray = [
    ...namingFormerOnes(references.filter(({ localId }) => localId in nothing)),
    ...replacingReferences(references, nothing),
    ...dead.flatMap((localId) => renamingInValues({ localId, serverId: "" })),
  ];
  await trySql(step, { queryArray, doRollBack: true });
}

/**
 * Restores the former references, whose records the server still has. Parts of a deleted machine don't get theirs back: the
 * machine that they belonged to before is somewhere else.
 */
function namingFormerOnes(references: readonly NamedRecord[]): Sql[] {
  const machines = KLOR.getCustomObjectName("Installed_Product");
  return references.flatMap(({ object, field, recId, localId }) => {
    if (object === machines && getTableForId(localId) === machines) return [];
    const [column, path] = [sqlName(field), sql`${`$."${field}"`}`];
    const before = sql`json_extract(old_values, ${path})`;
    const edit = sql`Id = ${recId} AND operation = 'update' AND ${before} <> '' AND ${before} NOT LIKE '%local%'`;
    return [
      sql`UPDATE ${sqlName(object)} SET ${column} = coalesce((SELECT ${before} FROM ClientSyncLog WHERE ${edit}), ${column})
        WHERE Id = ${recId} AND ${column} = ${localId}`,
      sql`UPDATE ClientSyncLog
        SET old_values = json_remove(old_values, ${path}), new_values = json_remove(new_values, ${path})
        WHERE ${edit} AND json_extract(new_values, ${path}) = ${localId}`,
    ];
  });
}
