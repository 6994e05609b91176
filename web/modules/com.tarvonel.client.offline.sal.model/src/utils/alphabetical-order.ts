import { type Sql, sql } from "#lib/utils/sql";

/**
 * The alphabetical order of names on screens, also for statements that read only the first rows. The database itself
 * would sort "Öl" and "Čerpadlo" after "Zange", where they would be cut off.
 */
const alphabet = new Intl.Collator();

const PLAIN = [..."abcdefghijklmnopqrstuvwxyz"];
const WESTERN = lettersFrom("À", "ÿ").map((letter) => [letter, plainFor(letter)] as const);
const FURTHER = lettersFrom("Ā", "ž").map(plainFor).join("");

export const compareNames = alphabet.compare;

/**
 * The SQL by which to sort a column. Only names with accented letters are slow to sort. Every letter that is replaced
 * throughout a name costs time, so letters from beyond Western Europe are only replaced at its beginning.
 */
export function inAlphabet(column: Sql): Sql {
  const place = sql`unicode(${column}) - ${"Ā".charCodeAt(0) - 1}`;
  const begun = sql`substr(${FURTHER}, ${place}, 1) || ${withoutMarks(sql`substr(${column}, 2)`)}`;
  const plain = sql`IIF(${column} GLOB '*[À-ÿ]*', ${withoutMarks(column)}, ${column})`;
  return sql`IIF(${place} BETWEEN 1 AND ${FURTHER.length}, ${begun}, ${plain}) COLLATE NOCASE`;
}

function withoutMarks(text: Sql): Sql {
  const marked = WESTERN.filter(([letter, plain]) => letter !== plain);
  return marked.reduce((changed, [letter, plain]) => sql`replace(${changed}, ${letter}, ${plain})`, text);
}

/** The plain letter beside which another letter is sorted. A Swedish "ö" comes after "z", so it has none. */
function plainFor(letter: string): string {
  if (alphabet.compare(`${letter}a`, "zb") > 0) return letter;
  return PLAIN.findLast((plain) => alphabet.compare(plain, letter) <= 0) ?? letter;
}

function lettersFrom(first: string, last: string): string[] {
  const [start, end] = [first.charCodeAt(0), last.charCodeAt(0)];
  return Array.from({ length: end - start + 1 }, (_, at) => String.fromCharCode(start + at));
}
