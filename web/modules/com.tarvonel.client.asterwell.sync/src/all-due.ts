/**
 * A data sync asks for what has changed. That doesn't lead to records which the technician may see only from now on:
 * once, the sync has to fetch everything.
 */
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

export const notingAllDue = caching("IsAllDue", "true");

export const forgettingAllDue = deleteFrom<string>("ClientCache", { Key: "IsAllDue" });

export async function isAllDue(): Promise<boolean> {
  return (await readCached("IsAllDue")) !== undefined;
}
