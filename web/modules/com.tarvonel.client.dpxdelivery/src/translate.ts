import { KLOR } from "#lib/utils";

/** A text of transaction pages in the technician's language, or the given one where there is no translation. */
export function translate(tag: string, text = ""): string {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.translation");
  return service?.getDictionary("DPXDELIVERY").T(tag, text) ?? text;
}
