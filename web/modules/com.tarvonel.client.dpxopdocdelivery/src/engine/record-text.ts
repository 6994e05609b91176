/**
 * Puts a record's texts into a document. People write rich text in some fields, and plain text in others. Line ends matter in
 * plain text, but not in the template's markup. So a record's line ends become LINE_END, and that becomes an element once the
 * whole page is filled.
 */
import { escapeMarkup } from "#lib/utils";
import { placeFor, readRichText, TAG, withoutUnruly } from "./rich-text.ts";
import { textsIn } from "./safe-markup.ts";

/** Unicode's own line separator, which nobody types. */
const LINE_END = "\u2028";
/** A tag or an entity; "R&D" is neither. */
const MARKUP = new RegExp(`${TAG.source}|&#?\\w+;`, "i");

/** A text from `markLines` as part of the page. */
export function recordText(lines: string): Node | string {
  return MARKUP.test(lines) ? readRichText(lines) : lines;
}

/** The text as markup, which can be inserted into other markup. */
export function asMarkup(text: string): string {
  const lines = markLines(text);
  return MARKUP.test(lines) ? placeFor(lines) : escapeMarkup(lines);
}

/** Line ends don't matter in a text with tags. Entities alone don't make a text rich: web forms send them. */
export function markLines(text: string): string {
  const lines = withoutUnruly(text);
  return lines.includes("\n") && !TAG.test(lines) ? lines.replace(/\r?\n/g, LINE_END) : lines;
}

/** Elements that hold only text, and drawings: neither can contain line breaks or places to sign. */
export const TEXT_ONLY = "style, textarea, option, title, svg";
/** Letters and signs between which lines don't end. Browsers know where words of the others end. */
const SOLID = "(?:[^\\s\\u0e00-\\u0eff\\u1000-\\u109f\\u1780-\\u17ff\\u2e80-\\ud7ff]|[\\u00a0\\u202f])";
/** A run that is too long for a word: a link, a drawn line, or words with protected blanks. */
const LONG_WORD = new RegExp(`${SOLID}{30}(?=${SOLID})(?!\\p{M})`, "gu");
/** Separates the pieces of a long word until they are put on the page. */
const WORD_BREAK = "\u2029";
const BREAKS = new Map([
  [LINE_END, "br"],
  [WORD_BREAK, "wbr"],
]);

/** Turns the marks into line breaks, and lets long links break: otherwise they would widen the whole document. */
export function breakLines(root: Element): void {
  for (const text of textsIn(root)) {
    if (text.parentElement!.closest(TEXT_ONLY)) {
      if (text.data.includes(LINE_END)) text.data = text.data.replaceAll(LINE_END, "\n");
      continue;
    }
    const parts = text.data.replace(LONG_WORD, `$&${WORD_BREAK}`).split(/([\u2028\u2029])/);
    if (parts.length === 1) continue;
    text.replaceWith(...parts.map((part) => (BREAKS.has(part) ? document.createElement(BREAKS.get(part)!) : part)));
  }
}
