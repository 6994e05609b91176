import { sqlLiteral } from "#lib/utils/sql-literal";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { SyncDataEvent } from "./sync-data-event.ts";

/**
 * Has new records deleted at the server that somebody has deleted in the very moment in which they were sent. Nobody could
 * know then that the server would have them, and its answer may have got lost.
 */
export async function takeBackDeleted(step: SyncDataEvent): Promise<void> {
  const isSent = "operation = 'insert' AND sent = 'true'";
  const sent = await step._readIds(`SELECT Id FROM ClientSyncLog WHERE ${isSent}`);
  const ids = sent.filter((id) => isLocalId(currentIdOf(id)));
  for (const { value, values } of await step._byObject(ids)) {
    await step._initSQLServiceRequest({
      query: `UPDATE ClientSyncLog SET operation = 'delete', sent = ''
        WHERE ${isSent} AND Id IN (${sqlLiteral(values)}) AND Id NOT IN (SELECT Id FROM ${sqlName(value)})`,
    });
  }
}
