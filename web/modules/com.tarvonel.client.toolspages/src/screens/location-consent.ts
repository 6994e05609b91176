import { Facade, type ServiceRequestError } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { LOCATION_CONSENT } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-settings";
import type { CheckField } from "#toolkit/toolkit";
import { tellChoiceNotStored } from "./confirmation.ts";

/** Shows the stored choice, without storing it again. */
export function showConsent(box: CheckField | undefined, isAllowed: boolean): void {
  if (box && !box.isDestroyed) box.quietly(() => box.setChecked(isAllowed));
}

/** Stores a choice. If that fails, the box shows the old choice again: nobody may be located who believes that they aren't. */
export async function storeConsent(box: CheckField, isAllowed: boolean): Promise<void> {
  try {
    await runAsOne(caching(LOCATION_CONSENT, isAllowed ? "ALLOW" : "DONTALLOW"));
  } catch {
    showConsent(box, !isAllowed);
    tellChoiceNotStored();
  }
}

/** A laptop that can't find its position, for example in a cellar, may still be located later. */
export async function isLocationOn(): Promise<boolean> {
  try {
    await Facade.createLocationTrackingRequest().execute();
    return true;
  } catch (error) {
    return (error as ServiceRequestError).response.permission === "Success";
  }
}
