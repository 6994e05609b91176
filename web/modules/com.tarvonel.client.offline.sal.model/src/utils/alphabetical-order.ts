/**
 * The order in which screens show names, also for statements that take the first of many. The database itself puts "Öl" behind
 * "Zange", where it would be cut off.
 */
const alphabet = new Intl.Collator();

/** Letters with marks that stand beside those without. A Swedish "ö" comes after the "z". */
const MARKED = Array.from({ length: 0x40 }, (_, at) => String.fromCharCode(0xc0 + at)).filter(
  (letter) => /^[a-z]/i.test(withoutMark(letter)) && alphabet.compare(letter, "z") < 0,
);

export const compareNames = alphabet.compare;

/** Names without such letters, also those in other scripts, cost next to nothing. */
export function inAlphabet(column: string): string {
  const plain = MARKED.reduce((text, letter) => `replace(${text}, '${letter}', '${withoutMark(letter)}')`, column);
  return `IIF(${column} GLOB '*[À-ÿ]*', ${plain}, ${column}) COLLATE NOCASE`;
}

function withoutMark(letter: string): string {
  return letter.normalize("NFD").charAt(0);
}
