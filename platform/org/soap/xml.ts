/** The texts of all elements with that name, whatever their prefix. Calls never have such an element inside another. */
export function textsOf(xml: string, name: string): string[] {
  const elements = new RegExp(`<(?:[\\w.-]+:)?${name}(?:\\s[^<>]*)?>([^<]*)<`, "g");
  return Array.from(xml.matchAll(elements), ([, text = ""]) => unescaped(text));
}

/** Writes the members as elements, in order. A list repeats its element. Blanks in between would change the meaning. */
export function toXml(members: object): string {
  return Object.entries(members)
    .flatMap(([name, value]) => [value].flat().map((each): [string, unknown] => [name, each]))
    .map(([name, value]) => `<${name}>${typeof value === "object" ? toXml(value as object) : escaped(value)}</${name}>`)
    .join("");
}

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };
const CHARACTERS = Object.fromEntries(Object.entries(ENTITIES).map(([character, entity]) => [entity, character]));

export function escaped(value: unknown): string {
  return String(value).replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}

function unescaped(text: string): string {
  return text.replace(/&(?:#(\d+)|\w+);/g, (entity, code?: string) =>
    code ? String.fromCodePoint(Number(code)) : (CHARACTERS[entity] ?? entity),
  );
}
