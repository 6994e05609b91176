/** The last three characters of an id are from this list, and tell which of its letters are capitals. */
const CHECKS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ012345";

/**
 * Turns an id of the server into the form that all tables hold. Browsers show a shorter one of 15 characters, which
 * administrators copy into mappings and filters, and which the server takes as well.
 */
export function wholeId(id: string): string {
  if (id.length !== 15 || !/^[a-z\d]+$/i.test(id)) return id;
  return id + [0, 5, 10].map((start) => checkOf(id.slice(start, start + 5))).join("");
}

function checkOf(characters: string): string {
  const capitals = [...characters].reduce((bits, each, place) => bits + (/[A-Z]/.test(each) ? 2 ** place : 0), 0);
  return CHECKS[capitals]!;
}
