/** The texts of all elements of that name, whatever their prefix. Calls hold no such element inside another. */
export function textsOf(xml: string, name: string): string[] {
  const elements = new RegExp(`<(?:[\\w.-]+:)?${name}(?:\\s[^<>]*)?>([^<]*)<`, "g");
  return Array.from(xml.matchAll(elements), ([, text = ""]) => unescaped(text));
}

/** Elements in the order of their members. A list repeats its element; blanks between them would change their meaning. */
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
