import { AbstractExtension } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { answer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/answer";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { reportUnreadable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { execQuery, logger, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type InsertedRecord, joiningStatements, lookAtDevice, renamingStatements } from "./remote-ids.ts";

/** The beginning of the cache keys for new ids. Each key holds the ids of one answer, until the next start. */
const NEW_IDS = "NEW_IDS.";

/**
 * The beginning of the cache keys under which a laptop keeps the server's ids of its records: the explorer may ask for one
 * long after the record was sent.
 */
export const SENT_RECORD = "SENT_RECORD.";

/**
 * Notes new ids before anybody stores one of them. The note stays after the sync has replaced the old ids, because a save that
 * began earlier may still store an old one.
 */
export function notingNewIds(inserted: readonly InsertedRecord[]): Sql[] {
  return [
    ...caching(NEW_IDS + inserted[0]!.localId, JSON.stringify(inserted)),
    ...(KLOR.getClient().isLaptop()
      ? inserted.flatMap(({ localId, serverId }) => caching(SENT_RECORD + localId, serverId))
      : []),
  ];
}

/**
 * Runs when the framework loads. If the previous page has left ids of the device somewhere, replaces them with those of the
 * server.
 */
export class InterruptedRenamingExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return withFallback(answer(finishRenaming()), (reason) =>
      logger().error(`New records still have their old ids in some places: ${reason}`),
    );
  }
}

async function finishRenaming(): Promise<void> {
  const query = sql`SELECT * FROM ClientCache WHERE key LIKE ${`${NEW_IDS}%`}`;
  const notes = await withFallback(execQuery<Row<"ClientCache">>({ query }), (reason) => {
    reportUnreadable("ClientCache", reason);
    return [];
  });
  if (notes.length === 0) return;
  const inserted = notes.flatMap(({ value }) => JSON.parse(value) as InsertedRecord[]);
  for (const { localId, serverId } of inserted) SyncData.addOpenRecordRemoteId(localId, serverId);
  const read = <Found extends object>(query: Sql) => execQuery<Found>({ query });
  await runAsOne([
    ...(await joiningStatements(inserted, read)),
    ...renamingStatements(inserted, await lookAtDevice(read)),
    deleteFrom("ClientCache", { key: notes.map(({ key }) => key) }),
  ]);
}

KLOR.Package("com.tarvonel.client.sync.api").Class("InterruptedRenamingExtension", InterruptedRenamingExtension);
