import type { Services } from "#lib/core";
import { KLOR } from "#lib/utils";

/** The service that runs every sync, with the methods that screens need. */
export function syncManager(): Services["com.tarvonel.client.syncmanager"] {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
}

/** How many records wait for a decision; 0 if they can't be counted. */
export function countConflicts(): Promise<number> {
  return new Promise((answer) => syncManager().getConflictCount((found) => answer(Number(found?.count) || 0)));
}
