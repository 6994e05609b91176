import { packageName, withFallback } from "#lib/utils";
import type { CustomUrl } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { openLink } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/open-link";
import { application } from "../ui/screen.ts";
import { addressFor } from "./address.ts";

/** Hands an address to the device, with what it says of a record. */
export async function openAddress(address: CustomUrl, id: string): Promise<void> {
  const record = await ask("ASTERWELL.GET_PAGEDATA", { objectName: address.sourceObjectName, id });
  const { object, objectId = "" } = application().getObjectInfo() ?? {};
  const link = addressFor(address, record ?? {}, {
    "KLOR.GEARLENSWORKORDERID": object === packageName("Service_Order__c") ? objectId : "",
    "KLOR.USERNAME": application().getUserInfo().UserLogin ?? "",
    "KLOR.DATAACCESSAPIKEY": await dataAccessKey(),
  });
  if (link) await openLink(link).catch(({ message }: Error) => application().showQuickMessage("error", message));
}

/** Only laptops have one. */
async function dataAccessKey(): Promise<string> {
  const request = Facade.createGenerateApiKeyRequest().execute();
  return withFallback(
    request.then(({ data }) => data),
    () => "",
  );
}
