/**
 * Puts a record's texts into a document. People write rich text in some fields, and plain text in others. Line ends matter in
 * plain text, but not in the template's markup. So a record's line ends become LINE_END, and that becomes an element once the
 * whole page is filled.
 */
import { escapeMarkup } from "#lib/utils";
import { SIGNATURE_END, SIGNATURE_START } from "../expressions/signature.ts";
import { readRichText, safeRichText, TAG, TURNING } from "./safe-markup.ts";

/** Unicode's own line separator, which nobody types. */
const LINE_END = "\u2028";

/** A record's text as markup, which can be inserted into the template's markup. */
export function asMarkup(text: string): string {
  const lines = markLines(text);
  return TAG.test(lines) ? safeRichText(lines) : escapePlain(keepDirection(lines));
}

/** Has the template's text around a record's be read as it would be without it: an amount beside a Hebrew word changed sides. */
export function keepDirection(lines: string): string {
  const isolated = (line: string) => (TURNING.test(line) ? `\u2068${line}\u2069` : line);
  return lines.replace(/[\u2066-\u2069]/g, "").replace(/[^\u2028]+/g, isolated);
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
/** A run of characters without a blank that is too long for a word, such as a link; or a protected blank within a long run. */
const LONG_WORD = /[!-~]{30}(?=[!-~])|\u00a0(?=[!-~\u00a0-\u024f]{30})/g;
/** Accents beyond those that any language puts on a letter. They would tower over the lines above. */
const TOWERING = /(?<=\p{Mn}[\p{Mn}\p{DI}]{3})[\p{Mn}\p{DI}]+/gu;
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
    const data = text.data.replace(TOWERING, "");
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
