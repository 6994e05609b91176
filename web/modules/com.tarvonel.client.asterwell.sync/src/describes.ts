import { KLOR, packageName } from "#lib/utils";
import { dataApi, type Http, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import { fieldsLookedAt } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

/**
 * The org's describe of an object. If the technician may not see the object, it has no fields. The explorer can't do without
 * machines, so for them a refusal is treated like any other failure.
 */
export async function askDescribe(http: Http, name: string): Promise<ObjectDescribe> {
  const throws = name === packageName("Installed_Product__c") ? undefined : "refused";
  try {
    return await http.get<ObjectDescribe>(`${dataApi()}/sobjects/${name}/describe`, { throws });
  } catch (error) {
    if (error instanceof RequestFailed) return hiddenRecords(name);
    throw error;
  }
}

/** The describe from the last configuration sync. */
export async function readStoredDescribe(objectName: string): Promise<ObjectDescribe | undefined> {
  const query = selectFrom<string>("ObjectDescribe", { ObjectName: objectName });
  const [row] = await execQuery<{ DescribeResult: string }>({ query });
  return row && KLOR.toObject<ObjectDescribe>(row.DescribeResult);
}

export function isHidden(describe: ObjectDescribe): boolean {
  return describe["queryable"] === false;
}

/** The describe of an object that the technician may not see. Its table stays empty, but statements about the tree need it. */
function hiddenRecords(name: string): ObjectDescribe {
  return withHiddenFields({ name, label: name, queryable: false, fields: [], recordTypeInfos: [] });
}

/** Adds fields that the explorer's statements name although the technician may not see them. Their columns stay empty. */
export function withHiddenFields(describe: ObjectDescribe): ObjectDescribe {
  const known = new Set(describe.fields.map(({ name }) => name));
  const hidden = fieldsLookedAt(describe.name).filter(({ name }) => !known.has(name));
  return { ...describe, fields: [...describe.fields, ...hidden] };
}
