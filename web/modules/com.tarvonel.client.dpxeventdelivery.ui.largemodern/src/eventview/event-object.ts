/** Finds out which of the two objects new events belong to, and how long their texts may be. */
import { packageName, withFallback } from "#lib/utils";
import { type Engine, request } from "#modules/com.tarvonel.client.mvc/src/api";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";

export interface EventObject {
  name: string;
  subjectLength?: number;
  descriptionLength?: number;
  /** Whether the technician may write descriptions. If not, a typed one would be lost. */
  takesDescription: boolean;
}

/** The org's choice between the CRM's events and the package's own. */
const SETTING = "GLOB001_GBL025";

/** Fails if the device doesn't know the object. */
export async function findEventObject(application: Engine): Promise<EventObject> {
  const ask = { settingIds: [SETTING] };
  const settings = await withFallback(request(application, "DPXEVENTDELIVERY.RETRIEVE_MOBILE_SETTINGS", ask), () => []);
  const setting = settings?.find(({ setting_id }) => setting_id === SETTING);
  return !setting || setting.value === "Salesforce Event"
    ? describe("Event", "Subject", "Description")
    : describe(packageName("KLOR_Event__c"), "Name", packageName("Description__c"));
}

async function describe(name: string, subject: string, description: string): Promise<EventObject> {
  const { fields } = await MetaData.describeObject({ objectName: name });
  const find = (field: string) => fields.find((each) => each.name === field);
  const lengthOf = (field: string) => Number(find(field)?.["length"]) || undefined;
  const takesDescription = Boolean(find(description)?.["updateable"]);
  return { name, subjectLength: lengthOf(subject), descriptionLength: lengthOf(description), takesDescription };
}
