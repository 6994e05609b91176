import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

interface Translations {
  getDictionary(name: string): { T(tag: string, text?: string): string | undefined };
}

/** The tag of all texts that have none of their own. The org finds their translations by the English text. */
export const WITHOUT_TAG = "TODO";

/**
 * The text of a tag in the technician's language; in English if it hasn't been translated. For the frame around all screens,
 * the calendar, the tools and the syncs: pages of records and the search have dictionaries of their own.
 */
export function translate(tag: string, english = ""): string {
  return translateFrom("IPAD", tag, english);
}

/** The same for a text without a tag of its own. `values` replace placeholders such as "{{name}}". */
export function translateWords(english: string, values?: Record<string, unknown>): string {
  const text = translate(WITHOUT_TAG, english);
  return values ? KLOR.string.substitute(text, values) : text;
}

/** A text on a page that shows or edits a record. */
export function translatePage(tag: string, english = ""): string {
  return translateFrom("DPXDELIVERY", tag, english);
}

export function translatePageWords(english: string): string {
  return translatePage(WITHOUT_TAG, english);
}

/** A text of the search, the recent records or troubleshooting. */
export function translateSearch(tag: string, english: string): string {
  return translateFrom("DPXSEARCH", tag, english);
}

export function translateSearchWords(english: string): string {
  return translateSearch(WITHOUT_TAG, english);
}

export function translateWizard(tag: string, english: string): string {
  return translateFrom("DPWDELIVERY", tag, english);
}

function translateFrom(dictionary: string, tag: string, english = ""): string {
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.translation") as Translations | undefined;
  return service?.getDictionary(dictionary).T(tag, english) ?? english;
}

/** Returns every text in English, for pages whose application has no translations. */
export class TranslationService extends BaseObject implements Translations {
  getDictionary(_name: string): { T(tag: string, text?: string): string | undefined } {
    return { T: (_tag, text) => text };
  }
}
