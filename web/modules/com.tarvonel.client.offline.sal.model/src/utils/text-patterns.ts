/**
 * Comparisons of texts in any letter case. The database itself takes only "a" to "z" for the same as "A" to "Z"; a pattern
 * that holds other letters names both forms of each. Letters with marks are written in two ways that look the same: as one
 * character, or as a letter and its mark. Both are found.
 */
import { sqlLiteral } from "#lib/utils/sql-literal";

/** "%" and "_" are jokers, unless a backslash protects them. */
export function matchesPattern(column: string, pattern: string): string {
  if (isAscii(pattern)) return `${column} LIKE ${sqlLiteral(pattern)} ESCAPE '\\'`;
  return matchesGlob(column, pattern, (form) =>
    form.replace(/\\(.)|(.)/gsu, (_, protectedOne?: string, character = "") =>
      protectedOne ? inAnyCase(protectedOne) : (JOKERS[character] ?? inAnyCase(character)),
    ),
  );
}

export function isText(column: string, text: string): string {
  if (isAscii(text)) return `${column} = ${sqlLiteral(text)}`;
  return matchesGlob(column, text, (form) => [...form].map(inAnyCase).join(""));
}

const JOKERS: Record<string, string> = { "%": "*", _: "?" };

function isAscii(text: string): boolean {
  return !/[\u0080-\uffff]/.test(text);
}

function matchesGlob(column: string, text: string, globOf: (form: string) => string): string {
  const forms = [...new Set([text.normalize("NFC"), text.normalize("NFD")])];
  const matches = forms.map((form) => `${column} GLOB ${sqlLiteral(globOf(form))}`);
  return matches.length > 1 ? `(${matches.join(" OR ")})` : matches.join();
}

function inAnyCase(character: string): string {
  const forms = new Set([character, character.toLowerCase(), character.toUpperCase()]);
  const single = [...forms].filter((form) => [...form].length === 1); // a capital "ß" is two letters
  return single.length > 1 || /[*?[]/.test(character) ? `[${single.join("")}]` : character;
}
