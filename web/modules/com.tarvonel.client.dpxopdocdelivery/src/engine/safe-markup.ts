/**
 * Cleans rich text from records, which is put into a document as markup. The text keeps its look, but it can't run anything,
 * loads nothing except the pictures that it contains, and leads elsewhere only when somebody follows a link.
 */
import { TAP_HANDLER } from "../expressions/signature.ts";

const words = (text: string) => new Set(text.split(/\s+/));

/** A text of only these becomes a part of the template's line. */
const LINE_ELEMENTS = words(
  `a abbr b bdi bdo big br cite code del dfn em font i img input ins kbd label mark q s samp small span strike strong sub sup
  time tt u var wbr`,
);
/** Any other element is replaced by its content. */
const ELEMENTS = words(
  `${[...LINE_ELEMENTS].join(" ")} address article aside blockquote button caption center col colgroup dd div dl dt fieldset
  figcaption figure footer h1 h2 h3 h4 h5 h6 header hr legend li main nav ol p pre section table tbody td tfoot th thead tr ul`,
);
/** Removed together with their content, which isn't meant to be read. */
const HIDDEN = `applet,audio,canvas,embed,frame,frameset,iframe,math,noembed,noframes,noscript,object,script,select,
  style,svg,template,textarea,title,video,xmp`;
const ATTRIBUTES = words(
  `abbr align alt bgcolor border cellpadding cellspacing checked class color colspan dir disabled face for headers
  height hspace id imgheight imgwidth klor-data lang media noshade nowrap rowspan rules scope signature-name size span
  start summary title type valign value vspace width`,
);
/** "flow<min", "<Enter>", "<jan@farm.example>" and "p<p min ->" are no tags. */
export const TAG = new RegExp(`</?(?:${[...ELEMENTS].join("|")})(?:[\\s/]*|\\s[^<>]*\\w=[^<>]+)>`, "i");
/** What only looks may stay in a record's text. The others are for the template's own elements, such as places to sign. */
const OWN_ATTRIBUTE =
  /^(?:(?:aria|data)-.+|class|for|id|imgheight|imgwidth|klor-data|media|name|nowrap|onclick|signature-name)$/;
/** Templates fix their own header or footer to the page. */
const SECTIONS = /(?<=<\/?)(?:article|aside|footer|header|main|nav|section)\b/gi;
/** Stand at the edge, beside several lines: the template's next ones must not be among them. */
const FLOATING = ":is(img, table):is([align=left i], [align=right i])";
/** Attributes and styles by which a text may need more room than a line has. */
const LARGE = words("align border face hspace size vspace");
const BLOCK_STYLE =
  /^(?:font-(?:family|size|stretch|variant.*)|text-align|(?:border|padding|margin|list-style)(?:-.+)?):/;
const LINE_STYLE =
  /^(?:(?:(?:background-)?color|font-(?:style|weight)|text-decoration-(?:color|line|style)|text-transform|vertical-align|white-space-collapse):|display: none|visibility: hidden)/;
/** Others fill their place. */
const SIZED = words("col img table td th");
/** No negative lengths, no addresses and no calculations. */
const PLAIN_VALUE = /^(?!.*(?:^|\s)-[\d.])(?:[^()]|\brgba?\([^()]*\))*$/;
/**
 * A box that looks like nothing, whatever the template's rules for sections, and cuts off all but the tips of letters. It is always as
 * wide as its place: the greatest width only keeps it from widening the template's columns, and with them the paper.
 */
const BOX = "all: unset; overflow: clip; overflow-clip-margin: 2px; min-width: 100%; max-width: 640px; display:";
/** Letters that are read from the right, and signs that say from where to read. */
export const TURNING = /[\u0590-\u08ff\u200f\u202a-\u202e\u2066-\u2069\ufb1d-\ufdff\ufe70-\ufefc]/;
/** Signs by which a text would end what keeps its direction from the template's. */
export const ENDING = /[^\P{Cc}\s]|[\u2029\u2066-\u2069]/gu;
const OWN_PICTURE = /^data:image\//i;
const WEB_LINK = /^(?:https?|mailto|tel):/i;
const SIGNATURE_TAP = new RegExp(`^\\s*KLOR\\.${TAP_HANDLER}[\\w$]*\\(event\\);?\\s*$`);

export function readRichText(markup: string): DocumentFragment {
  return readCleaned(markup, cleanRichText);
}

/**
 * Cleans a record's text by itself, before it is put into the template's markup: it can't end the template's elements, or cover a
 * total. Words and pictures become a part of the template's line. Anything else stands in a box, and looks as it was written.
 */
export function safeRichText(markup: string): string {
  const { body } = document.implementation.createHTMLDocument(); // loads and runs nothing
  body.innerHTML = markup.replace(SECTIONS, "div").replace(/(?<=<\/?)button\b/gi, "span"); // nothing that asks for a tap
  cleanRichText(body);
  body.innerHTML = body.innerHTML.replace(ENDING, ""); // read again: an item in an item would end one of the template's
  const elements = [...body.querySelectorAll<HTMLElement>("*")];
  const display = body.querySelector(FLOATING) ? "flow-root" : "block";
  const isLine = display === "block" && elements.every(({ localName }) => LINE_ELEMENTS.has(localName));
  for (const element of elements) keepLook(element, isLine);
  if (isLine) return TURNING.test(body.textContent) ? `<bdi>${body.innerHTML}</bdi>` : body.innerHTML;
  return `<section style="${BOX} ${display}">${body.innerHTML}</section>`;
}

/** What is wider than its place gets more lines, or becomes smaller: nobody would see that something is missing. */
function keepLook(element: HTMLElement, isLine: boolean): void {
  const { localName, style } = element;
  for (const { name } of [...element.attributes]) {
    if (OWN_ATTRIBUTE.test(name) || (isLine && LARGE.has(name))) element.removeAttribute(name);
  }
  for (const name of [...style]) {
    const value = style.getPropertyValue(name);
    const rule = `${name}: ${value}`;
    const isLook = LINE_STYLE.test(rule) || (!isLine && BLOCK_STYLE.test(rule));
    const isSize = (name === "width" && SIZED.has(localName)) || (name === "height" && localName === "img");
    const isForNumbers = /^[ou]l$/.test(localName) && name.startsWith("padding");
    if (!(isLook || isSize) || isForNumbers || !PLAIN_VALUE.test(value)) style.removeProperty(name);
  }
  if (localName === "pre") style.whiteSpace = "pre-wrap";
  if (localName === "table") Object.assign(style, { maxWidth: "100%", overflowWrap: "anywhere" });
  if (localName === "img") style.maxWidth = "100%";
  if (localName === "img" && (style.width || element.hasAttribute("width"))) style.height = "auto"; // in proportion
  if (style.length > 0) element.setAttribute("style", style.cssText);
  else element.removeAttribute("style");
}

/** Parses markup, and cleans it before any of it loads or runs. */
export function readCleaned(markup: string, clean: (content: DocumentFragment) => void): DocumentFragment {
  const { content } = Object.assign(document.createElement("template"), { innerHTML: markup });
  for (const comment of commentsIn(content)) comment.remove();
  clean(content);
  // without an `alt`, browsers show an icon in place of a missing picture
  for (const picture of content.querySelectorAll("img:not([alt])")) picture.setAttribute("alt", "");
  const links = content.querySelectorAll(":is(a, area)[*|href]:not([*|href^='#'])");
  for (const link of links) link.setAttribute("target", "_blank"); // the document stays open
  content.normalize(); // joins the parts of an expression from which something was removed
  return content;
}

/** Makes style rules safe: they load only what the template's own rules name, and can't end their element early. */
export function safeStyles(rules: string, ownRules = ""): string {
  const letters = /\\(?:0{0,4}(2d|[46][1-9a-f]|[57][\da])(?![\da-f])\s?|([g-z]))/gi; // "\75 rl(" is an address, too
  const safe = rules
    .replace(letters, (_, code?: string, letter = "") =>
      code ? String.fromCharCode(Number.parseInt(code, 16)) : letter,
    )
    .replace(/@import[^;]*;?|<!--|<(?=[/!])/gi, "") // word processors hide their rules in a comment
    .replace(/(?:url|image-set|image|src)\((?!\s*["']?data:image\/)[^)]*\)?/gi, (address) =>
      ownRules.includes(address) ? address : "none",
    );
  // the parts around a removed one may be unsafe together
  return safe === rules ? safe : safeStyles(safe, ownRules);
}

function commentsIn(content: DocumentFragment): Comment[] {
  const comments: Comment[] = [];
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_COMMENT);
  while (walker.nextNode()) comments.push(walker.currentNode as Comment);
  return comments;
}

function cleanRichText(content: ParentNode): void {
  for (const element of content.querySelectorAll(HIDDEN)) element.remove();
  for (const element of content.querySelectorAll("*")) {
    if (ELEMENTS.has(element.localName)) cleanAttributes(element);
    else element.replaceWith(...element.childNodes);
  }
  // where nothing may be loaded, people read what the picture shows
  for (const picture of content.querySelectorAll<HTMLImageElement>("img:not([src])")) picture.replaceWith(picture.alt);
}

function cleanAttributes(element: Element): void {
  for (const { name, value } of [...element.attributes]) {
    if (name === "style") element.setAttribute(name, safeStyles(value));
    else if (!isSafe(element, name, value)) element.removeAttribute(name);
  }
}

function isSafe({ localName }: Element, name: string, value: string): boolean {
  if (name === "onclick") return SIGNATURE_TAP.test(value);
  if (name === "src") return localName === "img" && OWN_PICTURE.test(value);
  if (name === "name") return localName === "input"; // answers of one name exclude each other
  if (name === "href") return value.startsWith("#") || WEB_LINK.test(value);
  return ATTRIBUTES.has(name) || /^(aria|data)-/.test(name);
}
