import { sqlLiteral } from "#lib/utils/sql-literal";
import { INCOMPLETE } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { SyncEvent } from "../syncevent.ts";

/**
 * A new machine that lacks a value stays on the device, and the order on which it was put in stays with it. The explorer marks
 * the machine alone; who works on the order would never learn why the office doesn't get it.
 */
export async function tellOfIncomplete(step: SyncEvent, awaited: readonly string[]): Promise<void> {
  if (awaited.length === 0) return;
  const query = `SELECT Id FROM ClientSyncLogTransient WHERE Id IN (${sqlLiteral(awaited)})`;
  const Id = (await step._initSQLServiceRequest<{ Id: string }>({ query })).map((row) => row.Id);
  if (Id.length > 0)
    await step._insertUpdateSyncConflict({ Id, operation: "insert", error_type: "error", error_message: INCOMPLETE });
}

/** Before each upload: the value may be there by now, or nothing wait for it any more. */
export async function forgetIncomplete(step: SyncEvent): Promise<void> {
  const query = `DELETE FROM ClientSyncConflict WHERE error_message = ${sqlLiteral(INCOMPLETE)}
    AND coalesce(override_flag, '') <> 'CLIENT_DELETE'`;
  await step._initSQLServiceRequest({ query });
}
