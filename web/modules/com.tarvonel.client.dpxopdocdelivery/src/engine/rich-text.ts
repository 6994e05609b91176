/**
 * Puts rich text from records into a document. The text keeps its look, but it can't run anything, loads nothing except the
 * pictures that it contains, leads elsewhere only when somebody follows a link, and never leaves its place: a customer signs for
 * what stands around it.
 */
import { escapeMarkup } from "#lib/utils";
import { readCleaned, textsIn } from "./safe-markup.ts";

const words = (text: string) => text.split(/\s+/);

/** Elements that stand in a line. */
const PHRASES = words(
  `a abbr b bdi bdo big br cite code del dfn em font i img ins kbd label mark q s samp small span strike strong sub sup time tt
  u var wbr`,
);
const BLOCKS = words(
  `address article aside blockquote caption center col colgroup dd div dl dt fieldset figcaption figure footer h1 h2 h3 h4 h5 h6
  header hr legend li main nav ol p pre section table tbody td tfoot th thead tr ul`,
);
/** Any other element is replaced by its content. */
const ELEMENTS = new Set([...PHRASES, ...BLOCKS]);
/** Removed together with their content, which isn't meant to be read. */
const HIDDEN = `applet,audio,canvas,embed,frame,frameset,iframe,math,noembed,noframes,noscript,object,script,select,
  style,svg,template,textarea,title,video,xmp`;
/** Stands for a record's text in other markup. */
const RECORD_TEXT = "record-text";
const ATTRIBUTES = new Set(
  words(
    `abbr align alt bgcolor border cellpadding cellspacing color colspan dir face headers height hspace lang noshade nowrap
    ${RECORD_TEXT} rowspan rules scope size span start summary title type valign value vspace width`,
  ),
);
/** "flow<min", "<Enter>", "<jan@farm.example>" and "p<p min ->" are no tags. */
export const TAG = new RegExp(`</?(?:${[...ELEMENTS].join("|")})(?:[\\s/]*|\\s[^<>]*\\w=[^<>]+)>`, "i");
const OWN_PICTURE = /^data:image\//i;
const WEB_LINK = /^(?:https?|mailto|tel):/i;

/** The style of words that need no more room than others. */
const WORD_STYLE = /^(?:color|font-(?:family|style|weight)|text-decoration-(?:line|style|color))$/;
const OTHER_STYLE =
  /^(?:background-color|font-size|text-align|vertical-align|border-(?!image).+|padding-.+|width|height|list-style-type|table-layout|overflow-wrap)$/;
/** Elements that grow with their text, and pictures. In any other with a height, the text may run over the lower edge. */
const WITH_HEIGHT = "img, table, tr, td, th";
const FLOATING = ":is(img, table):is([align=left i], [align=right i])";
/** Twice as wide as the paper. To print something wider, everything else would have to be too small to read. */
const WIDEST = "1400px";

/** Text that is more than a few emphasised words stands in a box, which cuts off whatever would leave it. */
export function readRichText(markup: string): Node {
  const content = readCleaned(markup, clean);
  for (const text of textsIn(content)) text.data = withoutUnruly(text.data);
  fillPlaces(content);
  const isBlock = content.querySelector(String(BLOCKS)) !== null;
  if (!isBlock && fitsLines(content)) return content;
  // unlike a `div`, a `section` stays around its content when the finished document is read, even within a list
  const box = document.createElement(isBlock ? "section" : "span");
  const display = isBlock && !content.querySelector(FLOATING) ? "block" : "flow-root";
  box.style.cssText = `display: ${display}; overflow: clip; max-width: ${WIDEST}`;
  box.append(content);
  if (isBlock) return box;
  const place = document.createElement("span");
  place.style.cssText = "display: inline-block; max-width: 100%";
  place.append(box);
  return place;
}

/** Markup that stands for rich text until `fillPlaces` puts the text there. So it can't end an element around it. */
export function placeFor(richText: string): string {
  return `<span ${RECORD_TEXT}="${escapeMarkup(richText)}"></span>`;
}

export function fillPlaces<Content extends ParentNode>(content: Content): Content {
  for (const place of content.querySelectorAll(`[${RECORD_TEXT}]`)) {
    place.replaceWith(readRichText(place.getAttribute(RECORD_TEXT)!));
  }
  return content;
}

/** Whether a record's text may be the value of an attribute. */
export function isHarmless({ localName }: Element, name: string, value: string): boolean {
  if (name === "src") return localName === "img" && OWN_PICTURE.test(value);
  return name === "href" ? WEB_LINK.test(value) : ATTRIBUTES.has(name);
}

/** Marks that turn round what stands behind them, such as a total. */
const TURNS = /[\u202a-\u202e\u2066-\u2069]/g;
/** Accents, and invisible signs among them. No language needs more than four on a letter: more tower over the next lines. */
const TOWERS = /([\p{M}\u200b-\u200f\u2060-\u2064]{4})[\p{M}\u200b-\u200f\u2060-\u2064]+/gu;

/** Removes the marks by which even a plain text would leave its place. */
export function withoutUnruly(text: string): string {
  return text.replace(TURNS, "").replace(TOWERS, "$1");
}

function clean(content: DocumentFragment): void {
  for (const element of content.querySelectorAll(HIDDEN)) element.remove();
  for (const element of content.querySelectorAll<HTMLElement>("*")) {
    if (ELEMENTS.has(element.localName)) cleanAttributes(element);
    else element.replaceWith(...element.childNodes);
  }
}

function cleanAttributes(element: HTMLElement): void {
  const { style } = element;
  for (const name of [...style]) if (!isLook(element, name)) style.removeProperty(name);
  const look = style.cssText;
  for (const { name, value } of [...element.attributes]) {
    if (!isHarmless(element, name, value)) element.removeAttribute(name);
  }
  if (look) style.cssText = look;
}

function isLook(element: Element, name: string): boolean {
  if (name === "height") return element.matches(WITH_HEIGHT);
  return WORD_STYLE.test(name) || OTHER_STYLE.test(name);
}

/** Whether nothing can be larger than the lines around it. */
function fitsLines(content: DocumentFragment): boolean {
  const styles = [...content.querySelectorAll<HTMLElement>("[style]")].flatMap(({ style }) => [...style]);
  if (content.querySelector("big, img, mark, [size]") || !styles.every((name) => WORD_STYLE.test(name))) return false;
  return withoutUnruly(content.textContent) === content.textContent; // accents on a letter may come from several elements
}
