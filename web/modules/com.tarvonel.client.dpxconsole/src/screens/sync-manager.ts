import { KLOR } from "#lib/utils";
import type { SyncService } from "#modules/com.tarvonel.client.sync/src/sync-manager/sync-service";

/** The service that runs every sync, with the methods that screens need. */
export function syncManager(): SyncService {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncService;
}

/** How many records wait for a decision; 0 if they can't be counted. */
export function countConflicts(): Promise<number> {
  return new Promise((answer) => syncManager().getConflictCount((found) => answer(Number(found?.count) || 0)));
}
