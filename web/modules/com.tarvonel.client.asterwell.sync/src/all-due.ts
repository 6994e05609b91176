/** Changes alone don't lead to what the office has kept from the technician until now: one data sync has to fetch everything. */
import { caching, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

const KEY = "IsAllDue";

export const fetchAllNextTime = caching(KEY, "true");

export const allIsFetched = deleteFrom<string>("ClientCache", { Key: KEY });

export async function isAllDue(): Promise<boolean> {
  return (await readCached(KEY)) !== undefined;
}
