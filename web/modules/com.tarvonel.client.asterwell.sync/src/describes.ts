import { packageName } from "#lib/utils";
import { LINKS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/family";
import { dataApi, type Http, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/http";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type {
  DescribedField,
  ObjectDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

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
  const fields = [fieldOf("Id", "id"), fieldOf("Name", "string"), referenceTo("Account", "Account__c")];
  return withLinks({ name, label: name, queryable: false, fields, recordTypeInfos: [] });
}

/** With a column also for those fields that say what a record hangs on and that the technician may not see. */
export function withLinks(describe: ObjectDescribe): ObjectDescribe {
  const known = new Set(describe.fields.map(({ name }) => name));
  const links = LINKS.filter(([below, field]) => objectOf(below) === describe.name && !known.has(packageName(field)));
  return {
    ...describe,
    fields: [...describe.fields, ...links.map(([, field, above]) => referenceTo(objectOf(above), field))],
  };
}

function referenceTo(objectName: string, field: string): DescribedField {
  return fieldOf(packageName(field), "reference", [objectName]);
}

function fieldOf(name: string, type: string, referenceTo: string[] = []): DescribedField {
  return { name, label: name, type, dataType: type, referenceTo, accessible: true } as DescribedField;
}
