import { getTranslations } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";

/** A text in the technician's language, where the org has one. */
export function translate(text: string): string {
  return getTranslations().getDictionary("DPXSEARCH").T("TODO", text);
}
