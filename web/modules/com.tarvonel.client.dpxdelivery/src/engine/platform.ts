import { KLOR } from "#lib/utils";

/** What differs between the devices on which pages run. */
export function platform() {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics")!;
}
