import { AbstractExtension } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import type { Sql } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { answer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/answer";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { reportUnreadable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { execQuery, logger, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type InsertedRecord, joiningStatements, lookAtDevice, renamingStatements } from "./remote-ids.ts";

/** Begins the keys under which the ids of one answer wait for the next start. */
const NEW_IDS = "NEW_IDS.";

/** Where a laptop keeps the server's id of each record that it has made: the explorer may ask for one long after it was sent. */
export const SENT_RECORD = "SENT_RECORD.";

/**
 * Goes to the disk before anybody stores one of the server's ids. The note stays when the sync has replaced the old ids: a
 * save that began before may still store one of them.
 */
export function notingNewIds(inserted: readonly InsertedRecord[]): Sql[] {
  return [
    ...caching(NEW_IDS + inserted[0]!.localId, JSON.stringify(inserted)),
    ...(KLOR.getClient().isLaptop()
      ? inserted.flatMap(({ localId, serverId }) => caching(SENT_RECORD + localId, serverId))
      : []),
  ];
}

/** When the framework loads: brings to the server's ids whatever the page before has left under those of the device. */
export class InterruptedRenamingExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return withFallback(answer(finishRenaming()), (reason) =>
      logger().error(`New records still have their old ids in some places: ${reason}`),
    );
  }
}

async function finishRenaming(): Promise<void> {
  const query = `SELECT * FROM ClientCache WHERE key LIKE '${NEW_IDS}%'`;
  const notes = await withFallback(execQuery<Row<"ClientCache">>({ query }), (reason) => {
    reportUnreadable("ClientCache", reason);
    return [];
  });
  if (notes.length === 0) return;
  const inserted = notes.flatMap(({ value }) => JSON.parse(value) as InsertedRecord[]);
  for (const { localId, serverId } of inserted) SyncData.addOpenRecordRemoteId(localId, serverId);
  await runAsOne([
    ...(await joiningStatements(inserted, execQuery)),
    ...renamingStatements(inserted, await lookAtDevice(execQuery)),
    deleteFrom("ClientCache", { key: notes.map(({ key }) => key) }),
  ]);
}

KLOR.Package("com.tarvonel.client.sync.api").Class("InterruptedRenamingExtension", InterruptedRenamingExtension);
