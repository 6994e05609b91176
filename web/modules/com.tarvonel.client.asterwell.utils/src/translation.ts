import { BaseObject } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { englishTexts } from "./english-texts.ts";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.asterwell.translation": Translation;
  }
}

declare global {
  /** The explorer's texts, once they are loaded. */
  var $TR: Translation | undefined;
}

export type Tag = keyof typeof englishTexts;

/** The explorer's texts by display tag. Texts from the org replace the English ones. */
export class Translation extends BaseObject {
  [tag: string]: unknown;

  constructor() {
    super();
    Object.assign(this, englishTexts);
  }

  /** Never fails: if the texts can't be read, they stay as they are. */
  refresh(): Outcome<void> {
    return withFallback(ask("ASTERWELL.GET_TRANSLATIONS"), () => []).then((rows) => {
      for (const { tag_id: tag, value } of rows) if (tag && !(tag in BaseObject.prototype)) this[tag] = value;
    });
  }

  __getValueFromTag(text: unknown, fallback: string): string {
    return typeof text === "string" && text ? text : fallback;
  }
}

/** The text of a display tag, or its English text if there is no translation. */
export function translate(tag: Tag): string;
/** For tags that aren't the explorer's own, the English text has to be given. */
export function translate(tag: string, english: string): string;
export function translate(tag: string, english = englishTexts[tag as Tag]): string {
  const text = globalThis.$TR?.[tag];
  return typeof text === "string" && text ? text : english;
}

/**
 * For texts without a tag, the English text itself is the key of the translation. The values replace "{{name}}" in the text.
 */
export function translateWords(english: string, values?: Record<string, string>): string {
  const text = translate(english, english);
  return values ? KLOR.string.substitute(text, values) : text;
}

KLOR.Package("com.tarvonel.client.asterwell.utils.translation").Class("Translation", Translation);
