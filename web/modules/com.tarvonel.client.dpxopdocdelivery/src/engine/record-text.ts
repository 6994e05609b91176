/**
 * Puts a record's texts into a document. People write rich text in some fields, and plain text in others. Line ends matter in
 * plain text, but not in the template's markup. So a record's line ends become LINE_END, and that becomes an element once the
 * whole page is filled.
 */
import { escapeMarkup } from "#lib/utils";
import { SIGNATURE_END, SIGNATURE_START } from "../expressions/signature.ts";
import { readRichText, safeRichText, TAG } from "./safe-markup.ts";

/** Unicode's own line separator, which nobody types. */
const LINE_END = "\u2028";

/** A record's text as markup, which can be inserted into the template's markup. */
export function asMarkup(text: string): string {
  const lines = markLines(text);
  return TAG.test(lines) ? safeRichText(lines) : escapePlain(lines);
}

/** A record's text as a part of a tag. Written as numbers, no sign in it can end the attribute. */
export function asAttribute(text: string): string {
  return text.replace(/[\s"'`=<>&]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

/** The template's own text as markup. */
export function ownMarkup(text: string): string {
  return escapePlain(markLines(text));
}

/** Escapes a text without tags. Its entities stay, since web forms send them; "R&D" is none. */
function escapePlain(text: string): string {
  return TAG.test(text) ? text : escapeMarkup(text).replace(/&amp;(?=#?\w+;)/g, "&");
}

/** Line ends don't matter in a text with tags. */
export function markLines(text: string): string {
  return text.includes("\n") && !TAG.test(text) ? text.replace(/\r?\n/g, LINE_END) : text;
}

/**
 * Fills an element with a text that may be markup. Here, places to sign don't need the marks that tell them from plain text.
 */
export function fillWithMarkup(element: Element, markedText: string): void {
  const text = markedText.replaceAll(SIGNATURE_START, "").replaceAll(SIGNATURE_END, "");
  if (/[<&]/.test(text)) element.replaceChildren(readRichText(escapePlain(text)));
  else element.textContent = text;
}

/** Elements that hold only text, and drawings: neither can contain line breaks or places to sign. */
export const TEXT_ONLY = "style, textarea, option, title, svg";
/** Letters and signs between which lines don't end. Browsers know where words end in languages without blanks. */
const SOLID = "[!-~\\u00a0-\\u0dff\\u1e00-\\u1fff\\u202f-\\u2dff]";
/** A run that is too long for a word: a link, a drawn line, or words that are joined by protected blanks. */
const LONG_WORD = new RegExp(`${SOLID}{9,29}[\\u00a0\\u202f](?=${SOLID}{20})|${SOLID}{30}(?=${SOLID})`, "g");
/**
 * Accents beyond those that any language puts on a letter would tower over the lines above. The other sign writes all that
 * follows backwards, such as a total.
 */
const UNRULY = /(?<=[\p{Mn}\p{DI}]{4})[\p{Mn}\p{DI}]+|\u202e/gu;
/** Separates the pieces of a long word until they are put on the page. */
const WORD_BREAK = "\u2029";
const BREAKS = new Map([
  [LINE_END, "br"],
  [WORD_BREAK, "wbr"],
]);

/** Turns the marks into line breaks, and keeps texts within their lines: a long link would widen the whole document. */
export function breakLines(root: Element): void {
  const texts: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    const data = text.data.replace(UNRULY, "");
    if (data !== text.data) text.data = data;
    if (!data.includes(LINE_END) && data.search(LONG_WORD) < 0) continue;
    if (text.parentElement!.closest(TEXT_ONLY)) text.data = text.data.replaceAll(LINE_END, "\n");
    else texts.push(text);
  }
  for (const text of texts) {
    const parts = text.data.replace(LONG_WORD, `$&${WORD_BREAK}`).split(/([\u2028\u2029])/);
    text.replaceWith(...parts.map((part) => (BREAKS.has(part) ? document.createElement(BREAKS.get(part)!) : part)));
  }
}
