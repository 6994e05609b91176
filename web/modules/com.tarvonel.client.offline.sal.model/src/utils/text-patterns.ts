/**
 * Comparisons of texts in any letter case. The database itself takes only "a" to "z" for the same as "A" to "Z"; a pattern
 * that holds other letters names both forms of each. Letters with marks are written in two ways that look the same: as one
 * character, or as a letter and its mark. Both are found. So is "Straße" by those who write "Strasse", and the other way round.
 */
import { sqlLiteral } from "#lib/utils/sql-literal";
import { inLatinDigits } from "#toolkit/fields/number-format";

/** "%" and "_" are jokers, unless a backslash protects them. */
export function matchesPattern(column: string, pattern: string): string {
  if (!/ss|ß/i.test(pattern)) return matches(column, pattern);
  return matches(`replace(${column}, 'ß', 'ss')`, pattern.replaceAll("ß", "ss"));
}

function matches(column: string, pattern: string): string {
  const forms = formsOf(pattern);
  const roughly = translate(forms[0]!, (token) => (isAscii(token) ? token : "%"));
  const like = `${column} LIKE ${sqlLiteral(roughly)} ESCAPE '\\'`;
  if (isAscii(pattern)) return like;
  const globs = forms.map((form) => {
    return `${column} GLOB ${sqlLiteral(translate(form, (token, character) => JOKERS[token] ?? inAnyCase(character)))}`;
  });
  return `(${like} AND (${globs.join(" OR ")}))`; // so that few texts need the slow look
}

/** For patterns in which "%" and "_" stand for themselves. */
export function literally(text: string): string {
  return text.replace(/[\\%_]/g, "\\$&");
}

export function isText(column: string, text: string): string {
  if (isAscii(text)) return `${column} = ${sqlLiteral(text)}`;
  const globs = formsOf(text).map((form) => `${column} GLOB ${sqlLiteral([...form].map(inAnyCase).join(""))}`);
  return `(${globs.join(" OR ")})`;
}

/** The database itself writes a 9 as "9.0". What is empty stays empty. */
export function numberAsText(column: string): string {
  return `IIF(${column} <> '', printf('%.15g', ${column}), NULL)`;
}

const JOKERS: Record<string, string> = { "%": "*", _: "?" };

function isAscii(text: string): boolean {
  return !/[\u0080-\uffff]/.test(text);
}

/** The one that is written with fewer characters comes first. Arabic keyboards have digits that no order's number has. */
function formsOf(text: string): string[] {
  return [...new Set([text.normalize("NFC"), text.normalize("NFD"), inLatinDigits(text)])];
}

/** Goes through a pattern by its characters; a protected one is a token together with its backslash. */
function translate(pattern: string, write: (token: string, character: string) => string): string {
  return pattern.replace(/\\(.)|./gsu, (token, character?: string) => write(token, character ?? token));
}

function inAnyCase(character: string): string {
  const forms = new Set([character, character.toLowerCase(), character.toUpperCase()]);
  const single = [...forms].filter((form) => [...form].length === 1); // a capital "ß" is two letters
  return single.length > 1 || /[*?[]/.test(character) ? `[${single.join("")}]` : character;
}
