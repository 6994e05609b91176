import { KLOR } from "#lib/utils";
import type { SyncService } from "#modules/com.tarvonel.client.sync/src/sync-manager/sync-service";

/** What runs every sync, with all that screens ask of it. */
export function syncManager(): SyncService {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncService;
}

/** How many records wait for a decision; none where nobody can tell. */
export function countConflicts(): Promise<number> {
  return new Promise((answer) => syncManager().getConflictCount((found) => answer(Number(found?.count) || 0)));
}
