/**
 * A data sync asks only for changes, which don't include older records that the technician has just been allowed to see. After
 * such a change of rights, one sync has to fetch everything.
 */
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

export const notingAllDue = caching("IsAllDue", "true");

export const forgettingAllDue = deleteFrom<string>("ClientCache", { Key: "IsAllDue" });

export async function isAllDue(): Promise<boolean> {
  return (await readCached("IsAllDue")) !== undefined;
}
