/**
 * Comparisons of texts in any letter case, to stand behind a column. The database itself takes only "a" to "z" for the same
 * as "A" to "Z"; a pattern that holds other letters names both forms of each.
 */
import { sqlLiteral } from "#lib/utils/sql-literal";

/** "%" and "_" are jokers, unless a backslash protects them. */
export function matchesPattern(pattern: string): string {
  if (isAscii(pattern)) return `LIKE ${sqlLiteral(pattern)} ESCAPE '\\'`;
  const glob = pattern.replace(/\\(.)|(.)/gsu, (_, protectedOne?: string, character = "") =>
    protectedOne ? inAnyCase(protectedOne) : (JOKERS[character] ?? inAnyCase(character)),
  );
  return `GLOB ${sqlLiteral(glob)}`;
}

export function isText(text: string): string {
  return isAscii(text) ? `= ${sqlLiteral(text)}` : `GLOB ${sqlLiteral([...text].map(inAnyCase).join(""))}`;
}

const JOKERS: Record<string, string> = { "%": "*", _: "?" };

function isAscii(text: string): boolean {
  return !/[\u0080-\uffff]/.test(text);
}

function inAnyCase(character: string): string {
  const forms = new Set([character, character.toLowerCase(), character.toUpperCase()]);
  const single = [...forms].filter((form) => [...form].length === 1); // a capital "ß" is two letters
  return single.length > 1 || /[*?[]/.test(character) ? `[${single.join("")}]` : character;
}
