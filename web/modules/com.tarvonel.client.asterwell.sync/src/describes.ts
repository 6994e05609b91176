import { packageName } from "#lib/utils";
import { dataApi, type Http, RequestFailed } from "#modules/com.tarvonel.client.asterwell.offline.model/src/http";
import type {
  DescribedField,
  ObjectDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

/** What the org's records of an object are made of. Not every technician may see places within others: they work without. */
export async function askDescribe(http: Http, name: string): Promise<ObjectDescribe> {
  const canBeRefused = name === packageName("Sub_Location__c");
  try {
    return await http.doGet<ObjectDescribe>(`${dataApi()}/sobjects/${name}/describe`, { canBeRefused });
  } catch (error) {
    if (error instanceof RequestFailed) return hiddenPlaces(name);
    throw error;
  }
}

export function isHidden(describe: ObjectDescribe): boolean {
  return describe["queryable"] === false;
}

/** The table stays empty. Whoever looks for what hangs on what goes through it all the same. */
function hiddenPlaces(name: string): ObjectDescribe {
  const field = (fieldName: string, type: string, referenceTo: string[] = []) =>
    ({ name: fieldName, label: fieldName, type, dataType: type, referenceTo, accessible: true }) as DescribedField;
  const reference = (fieldName: string, object: string) => field(packageName(fieldName), "reference", [object]);
  const fields = [
    field("Id", "id"),
    field("Name", "string"),
    reference("Parent__c", name),
    reference("Location__c", packageName("Site__c")),
    reference("Account__c", "Account"),
  ];
  return { name, label: name, queryable: false, fields, recordTypeInfos: [] };
}
