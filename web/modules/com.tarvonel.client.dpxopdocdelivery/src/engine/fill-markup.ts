/** Puts values into a template's markup, piece by piece: a record's text can't end an element or attribute of the template. */
import { fillSlots } from "../expressions/functions.ts";
import { isPlace, SIGNATURE_MARK } from "../expressions/signature.ts";
import { markLines, recordText, TEXT_ONLY } from "./record-text.ts";
import { fillPlaces, isHarmless } from "./rich-text.ts";
import { textsIn } from "./safe-markup.ts";
import { isMarkup, readTemplate } from "./template-markup.ts";

const SLOT = /\{(0|[1-9]\d*)\}/;

/** Fills an element with the template's markup, in which "{0}" stands for the first text, "{1}" for the second, and so on. */
export function fillWithMarkup(element: Element, markup: string, texts: string[]): void {
  element.replaceChildren(isMarkup(markup) ? readTemplate(markup) : markup);
  // a record's text could become anything there, such as a rule
  for (const other of element.querySelectorAll(`${TEXT_ONLY}, select`)) other.remove();
  for (const holder of element.querySelectorAll("*")) fillAttributes(holder, texts);
  for (const text of textsIn(element)) {
    const parts = text.data.split(SLOT);
    if (parts.length === 1) continue;
    text.replaceWith(...parts.flatMap((part, at) => (at % 2 ? contentOf(texts[Number(part)] ?? `{${part}}`) : part)));
  }
}

/** A value as part of the page: a record's text, or a place to sign. */
export function contentOf(text: string): (Node | string)[] {
  return markLines(text)
    .split(SIGNATURE_MARK)
    .map((piece) => (isPlace(piece) ? fillPlaces(readTemplate(piece)) : recordText(piece)));
}

/** A value that can't begin another rule, such as "red", "12px" or "rgb(0, 0, 0)"; nothing for any other text. */
export function styleValue(text: string): string {
  return /^(?:[\w\s#.,%+-]|\([\w\s.,%+-]*\))*$/.test(text) ? text : "";
}

function fillAttributes(element: Element, texts: string[]): void {
  for (const { name, value } of [...element.attributes]) {
    if (!SLOT.test(value)) continue;
    const isStyle = name === "style" || name === "class";
    const filled = fillSlots(value, isStyle ? texts.map(styleValue) : texts);
    if (isStyle || isHarmless(element, name, filled)) element.setAttribute(name, filled);
    else element.removeAttribute(name);
  }
}
