import { packageName } from "#lib/utils";
import { fieldsLookedAt } from "#modules/com.tarvonel.client.asterwell.offline.model/src/hidden-fields";
import { dataApi, type Http, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/http";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

/** What the org's records of an object are made of. Not every technician may see products, or places within others. */
export async function askDescribe(http: Http, name: string): Promise<ObjectDescribe> {
  const canBeRefused = ["Product2", packageName("Sub_Location__c")].includes(name);
  try {
    return await http.doGet<ObjectDescribe>(`${dataApi()}/sobjects/${name}/describe`, { canBeRefused });
  } catch (error) {
    if (error instanceof RequestFailed) return hiddenRecords(name);
    throw error;
  }
}

export function isHidden(describe: ObjectDescribe): boolean {
  return describe["queryable"] === false;
}

/** The table stays empty. Whoever looks for what hangs on what goes through it all the same. */
function hiddenRecords(name: string): ObjectDescribe {
  return withHiddenFields({ name, label: name, queryable: false, fields: [], recordTypeInfos: [] });
}

/** With a column also for those fields that the explorer looks at and that the technician may not see. */
export function withHiddenFields(describe: ObjectDescribe): ObjectDescribe {
  const known = new Set(describe.fields.map(({ name }) => name));
  const hidden = fieldsLookedAt(describe.name).filter(({ name }) => !known.has(name));
  return { ...describe, fields: [...describe.fields, ...hidden] };
}
