/**
 * Cleans rich text from records, which is put into a document as markup. The text keeps its look, but it can't run anything,
 * loads nothing except the pictures that it contains, and leads elsewhere only when somebody follows a link.
 */
import { TAP_HANDLER } from "../expressions/signature.ts";

const words = (text: string) => new Set(text.split(/\s+/));

/** Any other element is replaced by its content. */
const ELEMENTS = words(
  `a abbr address article aside b bdi bdo big blockquote br button caption center cite code col colgroup dd del dfn div
  dl dt em fieldset figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img input ins kbd label legend li main
  mark nav ol p pre q s samp section small span strike strong sub sup table tbody td tfoot th thead time tr tt u ul var
  wbr`,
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
const OWN_ATTRIBUTES = words("class for id imgheight imgwidth klor-data media name onclick signature-name");
/** Styles that change how a text looks, but not its place. */
const LOOK =
  /^(?:(?:background-)?color|font-(?:family|size|stretch|style|variant.*|weight)|text-align|text-decoration-(?:color|line|style)|text-transform|vertical-align|(?:border|padding|margin|list-style|white-space)(?:-.+)?|text-wrap-mode|(?:max-)?width|display: none|visibility: hidden)$/;
/** No negative lengths, no addresses and no calculations. */
const PLAIN_VALUE = /^(?!.*(?:^|\s)-[\d.])(?:[^()]|\brgba?\([^()]*\))*$/;
/** Templates fix their own header or footer to the page. */
const SECTIONS = /(?<=<\/?)(?:article|aside|footer|header|main|nav|section)\b/gi;
/** Elements that can stand in a line. */
const WITHIN_LINE = words(
  `a abbr b bdi bdo big br cite code del dfn em font i img input ins kbd label mark q s samp small span strike strong sub sup
  time tt u var wbr`,
);
/** Those that may take more room than the line has. */
const LARGE = "big, img, input, mark, [size]";
/** Styles by which a word takes no more room than others. Behind a tall font, a background would. */
const WORD_STYLE = /^(?:color|display|font-(?:family|style|weight)|text-decoration-.+|visibility)$/;
/** Beside these, the template's next lines would begin. */
const FLOATING = ":is(img, input, table):is([align=left i], [align=right i])";
/** Cuts off all but the tips of letters. With a wider one, the whole page would be printed too small to read. */
const BOX = "overflow: clip; overflow-clip-margin: 2px; max-width: 2000px";
const BOX_IN_LINE = "display: inline-block; baseline-source: first; max-width: 100%";
/** Letters that are read from the right, and signs that say from where to read. */
export const TURNING = /[\u0590-\u08ff\u202a-\u202e\ufb1d-\ufefc]/;
const OWN_PICTURE = /^data:image\//i;
const WEB_LINK = /^(?:https?|mailto|tel):/i;
const SIGNATURE_TAP = new RegExp(`^\\s*KLOR\\.${TAP_HANDLER}[\\w$]*\\(event\\);?\\s*$`);

export function readRichText(markup: string): DocumentFragment {
  return readCleaned(markup, cleanRichText);
}

/**
 * Cleans a record's text by itself, before it is put into the template's markup: it can't end the template's elements. Mere words
 * become part of the template's line. Anything else stands in a box that cuts off what would leave it: it could cover a total.
 */
export function safeRichText(markup: string): string {
  const { body } = document.implementation.createHTMLDocument(); // loads and runs nothing
  body.innerHTML = markup.replace(SECTIONS, "div").replace(/(?<=<\/?)button\b/gi, "span"); // nothing that asks for a tap
  cleanRichText(body);
  const elements = [...body.querySelectorAll<HTMLElement>("*")];
  for (const element of elements) keepLook(element);
  const fitsLine = elements.every(({ localName }) => WITHIN_LINE.has(localName));
  if (!fitsLine || !elements.every(isWord)) return boxAround(body, fitsLine);
  return TURNING.test(body.textContent) ? `<bdi>${body.innerHTML}</bdi>` : body.innerHTML;
}

function isWord(element: HTMLElement): boolean {
  return !element.matches(LARGE) && [...element.style].every((name) => WORD_STYLE.test(name));
}

/** The box looks like nothing, whatever the template's rules for such elements. */
function boxAround(content: HTMLElement, fitsLine: boolean): string {
  for (const table of content.querySelectorAll("table")) table.style.maxWidth ||= "100%"; // rather than being cut off
  const display = fitsLine || content.querySelector(FLOATING) ? "flow-root" : "block";
  const box = (tag: string) => `<${tag} style="all: unset; display: ${display}; ${BOX}">${content.innerHTML}</${tag}>`;
  // a link or an item can end those of the template, with all that is open in them, but no section
  if (!fitsLine || content.querySelector("a")) return box("section");
  return `<span style="all: unset; ${BOX_IN_LINE}">${box("span")}</span>`;
}

function keepLook(element: HTMLElement): void {
  for (const { name } of [...element.attributes]) {
    if (OWN_ATTRIBUTES.has(name) || /^(aria|data)-/.test(name)) element.removeAttribute(name);
  }
  const { style } = element;
  for (const name of [...style]) if (!isLook(element, name, style.getPropertyValue(name))) style.removeProperty(name);
  if (style.length > 0) element.setAttribute("style", style.cssText);
  else element.removeAttribute("style");
}

function isLook({ localName }: Element, name: string, value: string): boolean {
  const isKnown = LOOK.test(name) || LOOK.test(`${name}: ${value}`) || (name === "height" && localName === "img");
  return isKnown && PLAIN_VALUE.test(value);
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
