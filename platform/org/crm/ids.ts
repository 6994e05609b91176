/**
 * "a0W#12" as a whole id of 18 characters. The last three tell which of the others are capitals, so that ids stay different
 * where letter case is ignored.
 */
export function fullId(short: string): string {
  const [prefix = "", number = ""] = short.split("#");
  return withCheck(prefix + number.padStart(15 - prefix.length, "0"));
}

/** Adds the three check characters to an id of 15 characters. */
export function withCheck(id: string): string {
  let check = "";
  for (let start = 0; start < 15; start += 5) {
    let capitals = 0;
    for (let at = 0; at < 5; at++) {
      const character = id.charCodeAt(start + at);
      if (character >= CAPITAL_A && character <= CAPITAL_Z) capitals |= 1 << at;
    }
    check += "ABCDEFGHIJKLMNOPQRSTUVWXYZ012345"[capitals];
  }
  return id + check;
}

const [CAPITAL_A, CAPITAL_Z] = [65, 90];
