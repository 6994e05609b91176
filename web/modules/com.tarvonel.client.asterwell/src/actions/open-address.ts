import { packageName, withFallback } from "#lib/utils";
import type { CustomUrl } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { openLink } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/open-link";
import { application } from "../ui/screen.ts";
import { addressFor } from "./address.ts";

/** An address configured by the office, with its parameters filled in from a record and from the technician's data. */
export async function addressOf(address: CustomUrl, record: StoredRecord | undefined): Promise<string> {
  const { object, objectId = "" } = application().getObjectInfo() ?? {};
  return addressFor(address, record ?? {}, {
    "KLOR.GEARLENSWORKORDERID": object === packageName("Service_Order__c") ? objectId : "",
    "KLOR.USERNAME": application().getUserInfo().UserLogin ?? "",
    "KLOR.DATAACCESSAPIKEY": await dataAccessKey(),
  });
}

/** Opens the address in the program that handles it. */
export async function openAddress(link: string): Promise<void> {
  await openLink(link).catch(({ message }: Error) => application().showQuickMessage("error", message));
}

/** Lets other programs ask the container for records. Only laptops have such a key. */
async function dataAccessKey(): Promise<string> {
  const request = Facade.createGenerateApiKeyRequest().execute();
  return withFallback(
    request.then(({ data }) => data),
    () => "",
  );
}
