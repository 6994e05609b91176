import type { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { host } from "../host.ts";

/** Tells the ids of one page from those of another. */
const loadedAt = Date.now();
let count = 1;

/** An id for a record that is made on the device. In the application's window it gives all ids, so that no two are alike. */
export async function newIdFor(objectName: string): Promise<string> {
  const utils = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
  const id = (utils?.["Data"] as typeof Data | undefined)?.__generateId(objectName);
  if (id) return id;
  const { keyPrefix } = await shareDescribe(objectName);
  if (!keyPrefix)
    throw new Error(`No record of ${objectName} would ever reach the org: the technician may not see them`);
  return `${keyPrefix}_local_${loadedAt}_${count++}`;
}
