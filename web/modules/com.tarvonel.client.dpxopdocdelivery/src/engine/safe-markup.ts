/**
 * Rich text from records, which is put into a document as markup. It may look as it likes. It can't run or load
 * anything but the pictures that it brings along, and leads elsewhere only when somebody follows a link.
 */
import { escapeMarkup } from "#lib/utils";
import { SIGNATURE_END, SIGNATURE_START, TAP_HANDLER } from "../expressions/signature.ts";

const words = (text: string) => new Set(text.split(/\s+/));

/** Any other element gives way to what it holds. */
const ELEMENTS = words(
  `a abbr address article aside b bdi bdo big blockquote br button caption center cite code col colgroup dd del dfn div
  dl dt em fieldset figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img input ins kbd label legend li main
  mark nav ol p pre q s samp section small span strike strong sub sup table tbody td tfoot th thead time tr tt u ul var
  wbr`,
);
/** Not even what they hold is for people to read. */
const HIDDEN = `applet,audio,canvas,embed,frame,frameset,iframe,math,noembed,noframes,noscript,object,script,select,
  style,svg,template,textarea,title,video,xmp`;
const ATTRIBUTES = words(
  `abbr align alt bgcolor border cellpadding cellspacing checked class color colspan dir disabled face for headers
  height hspace id imgheight imgwidth klor-data lang media noshade nowrap rowspan rules scope signature-name size span
  start summary title type valign value vspace width`,
);
/** "flow<min", "<Enter>", "<jan@farm.example>" and "p<p min ->" are none. */
const TAG = new RegExp(`</?(?:${[...ELEMENTS].join("|")})(?:[\\s/]*|\\s[^<>]*\\w=[^<>]+)>`, "i");
/** A tag or an entity; "R&D" is none. */
const MARKUP = new RegExp(`${TAG.source}|&#?\\w+;`, "i");
/** The character that Unicode has for it. */
const LINE_END = "\u2028";
/** Another one that nobody types. */
const WORD_BREAK = "\u2029";
const BREAKS = new Map([
  [LINE_END, "br"],
  [WORD_BREAK, "wbr"],
]);
/** So many characters without a blank as only links and drawn lines have. */
const LONG_WORD = /[!-~]{30}(?=[!-~])/g;
const BREAKABLE = /\u2028|[!-~]{31}/;
const OWN_PICTURE = /^data:image\//i;
const WEB_LINK = /^(?:https?|mailto|tel):/i;
const SIGNATURE_TAP = new RegExp(`^\\s*KLOR\\.${TAP_HANDLER}[\\w$]*\\(event\\);?\\s*$`);

/** Reads markup and cleans it before any of it loads or runs. */
export function readCleaned(markup: string, clean: (content: DocumentFragment) => void): DocumentFragment {
  const { content } = Object.assign(document.createElement("template"), { innerHTML: markup });
  for (const comment of commentsIn(content)) comment.remove();
  clean(content);
  // a picture that is missing would be drawn as a torn one
  for (const picture of content.querySelectorAll("img:not([alt])")) picture.setAttribute("alt", "");
  const links = content.querySelectorAll(":is(a, area)[*|href]:not([*|href^='#'])");
  for (const link of links) link.setAttribute("target", "_blank"); // the document stays open
  content.normalize(); // an expression may have stood around what is gone
  return content;
}

/** Fills an element with a text that may be markup. There, places to sign need no marks that tell them from plain text. */
export function fillWithMarkup(element: Element, markedText: string): void {
  const text = markedText.replaceAll(SIGNATURE_START, "").replaceAll(SIGNATURE_END, "");
  if (MARKUP.test(text)) element.replaceChildren(readCleaned(text, cleanRichText));
  else element.textContent = text;
}

/** For texts that are put between markup: people write rich text in some fields, and plain text in others. */
export function asMarkup(text: string): string {
  const lines = keepLines(text);
  return MARKUP.test(lines) ? lines : escapeMarkup(lines);
}

/** Marks the lines of a text. Those in which tags are written mean nothing; web forms send plain texts with entities. */
export function keepLines(text: string): string {
  return text.includes("\n") && !TAG.test(text) ? text.replace(/\r?\n/g, LINE_END) : text;
}

/** Holds text only, or a drawing. */
const UNBREAKABLE = "style, textarea, option, title, svg";

/** Shows the lines that are marked, and lets long links break: the whole document would be as wide as they are. */
export function breakLines(root: Element): void {
  const texts: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (BREAKABLE.test(text.data) && !text.parentElement!.closest(UNBREAKABLE)) texts.push(text);
  }
  for (const text of texts) {
    const parts = text.data.replace(LONG_WORD, `$&${WORD_BREAK}`).split(/([\u2028\u2029])/);
    text.replaceWith(...parts.map((part) => (BREAKS.has(part) ? document.createElement(BREAKS.get(part)!) : part)));
  }
}

/** Style rules that load only what the template's own rules name, and don't end before their element does. */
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
  // what stood around something that is gone may be unsafe together
  return safe === rules ? safe : safeStyles(safe, ownRules);
}

function commentsIn(content: DocumentFragment): Comment[] {
  const comments: Comment[] = [];
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_COMMENT);
  while (walker.nextNode()) comments.push(walker.currentNode as Comment);
  return comments;
}

function cleanRichText(content: DocumentFragment): void {
  for (const element of content.querySelectorAll(HIDDEN)) element.remove();
  for (const element of content.querySelectorAll("*")) {
    if (ELEMENTS.has(element.localName)) cleanAttributes(element);
    else element.replaceWith(...element.childNodes);
  }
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
