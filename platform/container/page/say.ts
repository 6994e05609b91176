import { inLanguage, type Words } from "#container/words";

/** The text in the language of the device. */
export function say(text: Words): string {
  return inLanguage(navigator.language, text);
}
