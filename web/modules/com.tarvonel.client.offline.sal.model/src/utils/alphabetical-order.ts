import type { Sql } from "#lib/utils/sql-literal";

/**
 * The order in which screens show names, also for statements that take the first of many. The database itself puts "Öl" and
 * "Čerpadlo" behind "Zange", where they would be cut off.
 */
const alphabet = new Intl.Collator();

const PLAIN = [..."abcdefghijklmnopqrstuvwxyz"];
const WESTERN = lettersFrom("À", "ÿ").map((letter) => [letter, plainFor(letter)] as const);
const FURTHER = lettersFrom("Ā", "ž").map(plainFor).join("");

export const compareNames = alphabet.compare;

/**
 * The SQL to sort a column by. Names without such letters cost next to nothing, also those in other scripts. Each
 * letter that may stand anywhere in a name costs time, so letters from beyond Western Europe count only at the
 * beginning.
 */
export function inAlphabet(column: string): Sql {
  const place = `unicode(${column}) - ${"Ā".charCodeAt(0) - 1}`;
  const begun = `substr('${FURTHER}', ${place}, 1) || ${withoutMarks(`substr(${column}, 2)`)}`;
  const plain = `IIF(${column} GLOB '*[À-ÿ]*', ${withoutMarks(column)}, ${column})`;
  return `IIF(${place} BETWEEN 1 AND ${FURTHER.length}, ${begun}, ${plain}) COLLATE NOCASE`;
}

function withoutMarks(text: string): Sql {
  const marked = WESTERN.filter(([letter, plain]) => letter !== plain);
  return marked.reduce((changed, [letter, plain]) => `replace(${changed}, '${letter}', '${plain}')`, text);
}

/** The plain letter beside which another letter is sorted. A Swedish "ö" comes after the "z", and has none. */
function plainFor(letter: string): string {
  if (alphabet.compare(`${letter}a`, "zb") > 0) return letter;
  return PLAIN.findLast((plain) => alphabet.compare(plain, letter) <= 0) ?? letter;
}

function lettersFrom(first: string, last: string): string[] {
  const [start, end] = [first.charCodeAt(0), last.charCodeAt(0)];
  return Array.from({ length: end - start + 1 }, (_, at) => String.fromCharCode(start + at));
}
