import { getTranslations } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";

/** A text in the technician's language; the English one while nothing is known of it. */
export function translate(tag: string, text: string): string {
  return getTranslations()?.getDictionary("IPAD").T(tag, text) ?? text;
}
