import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { AWAITS_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";

import type { SyncRun } from "../sync-run.ts";
import { notingRefusal } from "./conflicts.ts";
import { readWaiting } from "./waiting-changes.ts";

/**
 * If a change refers to one of Ferrodesk's new records, Ferrodesk has to send that record first. Notes at each such change why
 * it can't be sent yet.
 */
export async function tellOfAwaited(sync: SyncRun): Promise<void> {
  if (Object.keys(sync.awaited).length === 0) return;
  const held = [...(await readWaiting(sync, "insert")), ...(await readWaiting(sync, "update"))];
  const notes = held.flatMap(({ Id, objectName, localReferences }) => {
    const awaited = localReferences.find((id) => sync.awaited[id]);
    return awaited ? notingRefusal(Id, objectName, `${AWAITS_APPLICATION} ${sync.awaited[awaited]}`) : [];
  });
  if (notes.length > 0) await SyncData.inTurn(() => runAsOne(notes));
}
