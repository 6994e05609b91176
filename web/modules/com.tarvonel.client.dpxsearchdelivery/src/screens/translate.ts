import { KLOR } from "#lib/utils";

/** A text of the search screens in the technician's language, or the given one where there is no translation. */
export function translate(tag: string, text: string): string {
  return (
    KLOR.getClient().getServiceInstance("com.tarvonel.client.translation")?.getDictionary("DPXSEARCH").T(tag, text) ??
    text
  );
}
