import { KLOR } from "#lib/utils";

/** The functions for pages that differ between devices. */
export function platform() {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics")!;
}
