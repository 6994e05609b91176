import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { closedFields, lossOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { isHidden } from "../describes.ts";
import type { SyncRun } from "../sync-run.ts";
import { refusal } from "./conflicts.ts";
import { readWaiting } from "./waiting-changes.ts";

/**
 * The office may make a field read-only while an edit of it waits. The org takes the record without the field and says nothing:
 * the technician shall read before what gets lost. Whom a record asks something already isn't asked again. What was typed in
 * hidden fields waits until they are shown again.
 */
export async function tellOfClosedFields(
  sync: SyncRun,
  describe: (objectName: string) => Promise<{ before?: ObjectDescribe; now: ObjectDescribe }>,
): Promise<void> {
  const asked = new Set((await execQuery<{ Id: string }>({ query: "SELECT Id FROM ClientSyncConflict" })).map(idOf));
  const waiting = await readWaiting(sync, "update");
  for (const objectName of new Set(waiting.map((change) => change.objectName))) {
    const { before, now } = await describe(objectName);
    if (!before || isHidden(before) || isHidden(now)) continue;
    const shown = new Set(now.fields.map(({ name }) => name));
    const closed = closedFields(before.fields, now).filter(({ name }) => shown.has(name));
    const refusals = waiting.flatMap((change) => {
      if (change.objectName !== objectName || asked.has(change.Id)) return [];
      const typed = closed.filter(({ name }) => change.edits && name in change.edits.base);
      return typed.length > 0 ? refusal(change.Id, objectName, lossOf(typed, change.record)) : [];
    });
    if (refusals.length > 0) await SyncData.inTurn(() => runAsOne(refusals));
  }
}

function idOf({ Id }: { Id: string }): string {
  return Id;
}
