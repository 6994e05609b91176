import { AbstractExtension } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { reportUnreadable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { execQuery, logger, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { runSql } from "../sync-step/device-requests.ts";
import type { SyncStep } from "../sync-step.ts";
import { type InsertedRecord, planRenaming } from "./remote-ids.ts";

type Note = Row<"ClientCache">;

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

const NOTES = sql`SELECT * FROM ClientCache WHERE key LIKE ${`${NEW_IDS}%`}`;

/**
 * Puts noted ids in place wherever the device still has the old ones: the last sync may have failed to, or a save has stored one
 * since. Has to run before an upload looks at the log. There, a later change of the record has the new id, and would be sent
 * while the record itself keeps the old one, so that the server's copy would come down beside it.
 */
export async function finishRenaming(step: SyncStep): Promise<void> {
  const notes = await runSql<Note>(step, NOTES);
  if (notes.length === 0) return;
  const { statements } = await planRenaming(learnIds(notes), (query) => runSql(step, query));
  await runSql(step, statements);
}

/** Does so when the framework loads. Nothing can store an old id after that, so the notes have done their work. */
export class InterruptedRenamingExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return withFallback(finishForGood(), (reason) =>
      logger().error(`New records still have their old ids in some places: ${reason}`),
    );
  }
}

async function finishForGood(): Promise<void> {
  const notes = await withFallback(execQuery<Note>({ query: NOTES }), (reason) => {
    reportUnreadable("ClientCache", reason);
    return [];
  });
  if (notes.length === 0) return;
  const { statements } = await planRenaming(learnIds(notes), (query) => execQuery({ query }));
  await runAsOne([...statements, deleteFrom("ClientCache", { key: notes.map(({ key }) => key) })]);
}

/** Makes the whole application use these ids, and returns them. */
function learnIds(notes: readonly Note[]): InsertedRecord[] {
  const inserted = notes.flatMap(({ value }) => JSON.parse(value) as InsertedRecord[]);
  for (const { localId, serverId } of inserted) SyncData.addOpenRecordRemoteId(localId, serverId);
  return inserted;
}

KLOR.Package("com.tarvonel.client.sync.api").Class("InterruptedRenamingExtension", InterruptedRenamingExtension);
