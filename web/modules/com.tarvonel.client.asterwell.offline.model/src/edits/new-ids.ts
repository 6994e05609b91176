import type { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { host } from "../host.ts";

/** Part of each id, so that two pages never make the same one. */
const loadedAt = Date.now();
let count = 1;

/**
 * An id for a record that is created on the device. If the explorer runs in the application's window, the application makes all
 * ids.
 */
export async function newIdFor(objectName: string): Promise<string> {
  const utils = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
  const id = (utils?.["Data"] as typeof Data | undefined)?.__generateId(objectName);
  if (id) return id;
  const { keyPrefix } = await shareDescribe(objectName);
  if (!keyPrefix)
    throw new Error(`No record of ${objectName} would ever reach the org: the technician may not see them`);
  return `${keyPrefix}_local_${loadedAt}_${count++}`;
}
