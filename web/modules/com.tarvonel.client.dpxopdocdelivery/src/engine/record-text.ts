/**
 * Puts a record's texts into a document. People write rich text in some fields, and plain text in others. Line ends matter in
 * plain text, but not in the template's markup. So a record's line ends become LINE_END, and that becomes an element once the
 * whole page is filled.
 */
import { escapeMarkup } from "#lib/utils";
import { SIGNATURE_END, SIGNATURE_START } from "../expressions/signature.ts";
import { ENDING, readRichText, safeRichText, TAG, TURNING } from "./safe-markup.ts";

/** Unicode's own line separator, which nobody types. */
const LINE_END = "\u2028";

/** A record's text as markup, which can be inserted into the template's markup. */
export function asMarkup(text: string): string {
  const lines = markLines(text);
  return TAG.test(lines) ? safeRichText(lines) : escapeMarkup(keepDirection(readEntities(lines)));
}

/** Has the template's text around a record's be read as it would be without it: an amount beside a Hebrew word would change sides. */
export function keepDirection(lines: string): string {
  if (!TURNING.test(lines)) return lines;
  const isolated = (line: string) => (TURNING.test(line) ? `\u2068${line}\u2069` : line);
  return lines.replace(ENDING, "").replace(/[^\u2028]+/g, isolated);
}

/** A record's text as a part of a tag. Written as numbers, no sign in it can end the attribute. */
export function asAttribute(text: string): string {
  return text.replace(/[\s"'`=<>&]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

/** A record's text as a part of a style, such as a colour. Blanks stand for all that could end the style, and begin another. */
export function asStyleValue(text: string): string {
  return text.replace(/[^\p{L}\p{N}#.,%()-]/gu, " ");
}

/** The template's own text as markup. */
export function ownMarkup(text: string): string {
  return escapePlain(markLines(text));
}

/** Escapes a text without tags. Its entities stay, since web forms send them; "R&D" is none. */
function escapePlain(text: string): string {
  return TAG.test(text) ? text : escapeMarkup(text).replace(/&amp;(?=#?\w+;)/g, "&");
}

/** Replaces entities with what they stand for, which may be a sign that turns the text round. */
function readEntities(text: string): string {
  if (!text.includes("&")) return text;
  const read = (entity: string) => Object.assign(document.createElement("p"), { innerHTML: entity }).textContent;
  return text.replace(/&#?\w+;/g, read);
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
/** A run of characters without a blank that is too long for a word: a link, or a drawn line; or a protected blank in a long run. */
const LONG_WORD =
  /[!-~\u2010-\u2015\u2500-\u259f]{30}(?=[!-~\u2010-\u2015\u2500-\u259f])|\u00a0(?=[!-~\u00a0-\u024f]{30})/g;
/** Accents beyond those that any language puts on a letter. They would tower over the lines above. */
const TOWERING = /(?<=\p{Mn}[\p{Mn}\p{DI}]{3})[\p{Mn}\p{DI}]+/gu;
/** Only such texts may need any of this: a document has thousands of others. */
const UNUSUAL = /[^\n-~]|[!-~]{31}/;
/** The marks for a line end, a place where a long word may break, and the limits of a text that keeps its direction. */
const MARKS: Record<string, string> = { "\u2028": "<br>", "\u2029": "<wbr>", "\u2068": "<bdi>", "\u2069": "</bdi>" };
const MARK = /[\u2028\u2029\u2068\u2069]/g;

/** Turns the marks into elements, and keeps texts within their lines: a long link would widen the whole document. */
export function breakLines(root: Element): void {
  const texts: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (UNUSUAL.test(text.data)) texts.push(text);
  }
  for (const text of texts) {
    const data = text.data.replace(TOWERING, "");
    const marked = data.replace(LONG_WORD, "$&\u2029");
    if (marked === text.data && marked.search(MARK) < 0) continue;
    if (text.parentElement!.closest(TEXT_ONLY)) {
      text.data = data.replaceAll(LINE_END, "\n").replace(MARK, "");
      continue;
    }
    const markup = escapeMarkup(marked).replace(MARK, (mark) => MARKS[mark]!);
    text.replaceWith(document.createRange().createContextualFragment(markup));
  }
}
