/**
 * "a0W#12" as a whole id of 18 characters. The last three tell which of the others are capitals, so that ids stay apart
 * where letter case is ignored.
 */
export function fullId(short: string): string {
  const [prefix = "", number = ""] = short.split("#");
  return withCheck(prefix + number.padStart(15 - prefix.length, "0"));
}

/** Adds the three check characters to an id of 15 characters. */
export function withCheck(id: string): string {
  const check = [0, 5, 10].map((start) => {
    const capitals = [...id.slice(start, start + 5)].reduce(
      (sum, each, at) => sum + (/[A-Z]/.test(each) ? 1 << at : 0),
      0,
    );
    return "ABCDEFGHIJKLMNOPQRSTUVWXYZ012345"[capitals];
  });
  return id + check.join("");
}
