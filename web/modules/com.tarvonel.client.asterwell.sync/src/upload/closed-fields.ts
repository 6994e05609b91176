import { sql } from "#lib/utils/sql";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { closedFields, lossOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { isHidden, readStoredDescribe } from "../describes.ts";
import type { SyncRun } from "../sync-run.ts";
import { notingLoss } from "./conflicts.ts";
import { readUntold, sentObjects } from "./waiting-changes.ts";

/**
 * The office may make a field read-only while a change to it is waiting. The org would silently ignore that field, so the
 * technician is told beforehand which text will be lost. Changes to hidden fields wait until the fields are shown again.
 */
export async function tellOfClosedFields(sync: SyncRun): Promise<void> {
  if (sync.type === "incremental") {
    const query = sql`SELECT DISTINCT ObjectName AS name FROM ClientSyncLog WHERE Operation = 'update'`;
    const edited = (await execQuery<{ name: string }>({ query })).map(({ name }) => name);
    const open = sentObjects().filter((name) => edited.includes(name) && !isHidden(sync.describe(name)));
    for (const name of open) await sync.leaveOutMissingFields(name);
  }
  for (const [objectName, changes] of groupsOf(await readUntold(sync), (change) => change.objectName)) {
    const [before, now] = [await readStoredDescribe(objectName), sync.describe(objectName)];
    if (!before || isHidden(before) || isHidden(now)) continue;
    const shown = new Set(now.fields.map(({ name }) => name));
    const closed = closedFields(before.fields, now).filter(({ name }) => shown.has(name));
    const notices = changes.flatMap(({ Id, edits, record }) => {
      const typed = closed.filter(({ name }) => edits && name in edits.base);
      return typed.length > 0 ? notingLoss(Id, objectName, lossOf(typed, record)) : [];
    });
    if (notices.length > 0) await SyncData.inTurn(() => runAsOne(notices));
  }
}
