/**
 * Comparisons of texts in any letter case. The database itself ignores the case of "a" to "z" only, so a pattern names
 * both forms of any other letter. An accented letter can be stored in two ways that look the same: as one character, or
 * as a letter and its accent. Both are found. "Strasse" and "Coeur" also find "Straße" and "Cœur", and vice versa.
 */
import { joined, type Sql, sql } from "#lib/utils/sql";
import { inLatinDigits } from "#toolkit/fields/number-format";

/** "%" and "_" are wildcards, unless a backslash protects them. */
export function matchesPattern(column: Sql, pattern: string): Sql {
  return matches(...spelledOut(column, pattern));
}

/**
 * The same for texts that technicians type. Many leave out accents, above all on capitals, that the office or their
 * tablet writes: "evian" finds "Évian", and "Société" finds "SOCIETE". Tablets also write "O’Brien" for "O'Brien".
 * Configured texts are matched exactly instead, as on the server.
 */
export function matchesTyped(column: Sql, pattern: string): Sql {
  const [text, typed] = spelledOut(column, pattern.normalize("NFC"));
  if (![...typed].some(formsOfLetter)) return matches(text, typed);
  const roughly = translate(typed, (token, character) => {
    return formsOfLetter(character) ? "_" : isAscii(token) ? token : "%";
  });
  const glob = translate(typed, (token, character) => {
    const forms = formsOfLetter(character);
    return WILDCARDS[token] ?? (forms ? `[${forms}]` : inAnyCase(character));
  });
  const like = sql`${text} LIKE ${roughly} ESCAPE '\\'`;
  const isForm = sql`${text} GLOB ${glob}`;
  if (!isAscii(typed)) return sql`(${matches(text, typed)} OR ${like} AND ${isForm})`;
  // most texts have no accents, and don't need the slow comparison
  const hasMarks = sql`length(CAST(${column} AS BLOB)) > length(${column})`;
  return sql`(${like} AND (${matches(text, typed)} OR ${hasMarks} AND ${isForm}))`;
}

function spelledOut(column: Sql, pattern: string): [column: Sql, pattern: string] {
  return JOINED_LETTERS.reduce<[Sql, string]>(
    ([text, wanted], [joined, apart]) => {
      if (!new RegExp(`${joined}|${apart}`, "i").test(wanted)) return [text, wanted];
      return [sql`replace(${text}, ${joined}, ${apart})`, wanted.replaceAll(joined, apart)];
    },
    [column, pattern],
  );
}

const JOINED_LETTERS = [
  ["ß", "ss"],
  ["œ", "oe"],
  ["Œ", "Oe"],
] as const;

/** All the ways in which people may write a letter or an apostrophe. */
function formsOfLetter(character: string): string | undefined {
  return FORMS.find((forms) => forms.includes(character));
}

/** Only the accents of western languages, since each further letter makes searches slower. */
const FORMS = ["aàáâãäå", "cç", "eèéêë", "iìíîï", "nñ", "oòóôõö", "uùúûü", "yýÿ"]
  .map((forms) => forms + forms.toUpperCase())
  .concat("'’‘´");

function matches(column: Sql, pattern: string): Sql {
  const forms = formsOf(pattern);
  const roughly = translate(forms[0]!, (token) => (isAscii(token) ? token : "%"));
  const like = sql`${column} LIKE ${roughly} ESCAPE '\\'`;
  if (isAscii(pattern)) return like;
  const globs = forms.map((form) => {
    return sql`${column} GLOB ${translate(form, (token, character) => WILDCARDS[token] ?? inAnyCase(character))}`;
  });
  return sql`(${like} AND (${joined(globs, " OR ")}))`; // so that few texts need the slow GLOB
}

/** Protects "%" and "_" in a text, so that they stand for themselves. */
export function literally(text: string): string {
  return text.replace(/[\\%_]/g, "\\$&");
}

export function isText(column: Sql, text: string): Sql {
  if (isAscii(text)) return sql`${column} = ${text}`;
  const globs = formsOf(text).map((form) => sql`${column} GLOB ${[...form].map(inAnyCase).join("")}`);
  return sql`(${joined(globs, " OR ")})`;
}

/**
 * The SQL that reads a number as people write it: the database itself writes a 9 as "9.0". An empty value stays empty.
 */
export function numberAsText(column: Sql): Sql {
  return sql`IIF(${column} <> '', printf('%.15g', ${column}), NULL)`;
}

const WILDCARDS: Record<string, string> = { "%": "*", _: "?" };

function isAscii(text: string): boolean {
  return !/[\u0080-\uffff]/.test(text);
}

/**
 * The forms in which a text may be stored. An accented letter is one character, which is the shorter form and comes
 * first, or a letter and its accent. Arabic keyboards type digits of their own, but an order's number has plain ones.
 */
function formsOf(text: string): string[] {
  return [...new Set([text.normalize("NFC"), text.normalize("NFD"), inLatinDigits(text)])];
}

/** Replaces each character of a pattern. For an escaped one, `token` includes the backslash. */
function translate(pattern: string, write: (token: string, character: string) => string): string {
  return pattern.replace(/\\(.)|./gsu, (token, character?: string) => write(token, character ?? token));
}

function inAnyCase(character: string): string {
  const forms = new Set([character, character.toLowerCase(), character.toUpperCase()]);
  const single = [...forms].filter((form) => [...form].length === 1); // a capital "ß" is two letters
  return single.length > 1 || /[*?[]/.test(character) ? `[${single.join("")}]` : character;
}
