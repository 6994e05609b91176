import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    stringToXML: typeof stringToXML;
    xmlToJson: typeof xmlToJson;
    toXML: typeof toXML;
  }
}

function stringToXML(text: unknown): Document | null {
  if (typeof text !== "string" || !text) return null;
  const document = new DOMParser().parseFromString(text, "text/xml");
  const fault = document.querySelector("parsererror");
  if (fault) throw new Error(`Invalid XML: ${fault.textContent}`);
  return document;
}

/**
 * Turns XML into plain data. Each child becomes a member, named without its prefix; if a name occurs more than once, the member
 * is a list. An element with text becomes that text, and "true" and "false" become booleans. Attributes are left out.
 */
function xmlToJson(node: Node): unknown {
  if (node.nodeType === Node.TEXT_NODE) return node.nodeValue;
  const members = new Map<string, unknown[]>();
  for (const child of node.childNodes) {
    const name = child.nodeName.replace(/^.*:/, "");
    const value = xmlToJson(child);
    if (!members.get(name)?.push(value)) members.set(name, [value]);
  }
  return Object.fromEntries(
    [...members].map(([name, values]) => [name, values.length > 1 ? values : textOf(values[0])]),
  );
}

/** Turns a single element with text into that text. Elements in a list stay objects with a member "#text". */
function textOf(value: unknown): unknown {
  if (typeof value !== "object" || !value || !("#text" in value)) return value;
  const text = value["#text"];
  return text === "true" || text === "false" ? text === "true" : text;
}

/** Characters that XML must not contain. People paste them in from other programs. */
const UNFIT = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu;

/** Writes each member as an element. A list repeats its element, and an empty value is left out. */
function toXML(value: unknown, rootName?: string): string {
  if (typeof value === "string") return value;
  let xml = "";
  for (const name in value as object) xml += elements(name, (value as Record<string, unknown>)[name]);
  return rootName ? element(rootName, xml) : xml;
}

function elements(name: string, value: unknown): string {
  if (value === null || value === undefined) return "";
  if (Array.isArray(value)) return value.map((item) => elements(name, item)).join("");
  return element(name, typeof value === "object" ? toXML(value) : escapeMarkup(String(value).replace(UNFIT, "")));
}

function element(name: string, content: string): string {
  return `<${name}>${content}</${name}>`;
}

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}

const CHARACTERS = Object.fromEntries(Object.entries(ENTITIES).map(([character, entity]) => [entity, character]));

export function unescapeMarkup(text: string): string {
  return text.replace(/&(?:#(\d{1,6})|\w+);/g, (entity, code?: string) =>
    code ? String.fromCodePoint(Number(code)) : (CHARACTERS[entity] ?? entity),
  );
}

Object.assign(KLOR, { stringToXML, xmlToJson, toXML });
