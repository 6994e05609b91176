import { closeSync, openSync, readSync } from "node:fs";

/** Bytes before the first page, and before each page. */
const LOG_HEAD = 32;
const PAGE_HEAD = 24;
/** The number at the start of a log, without its last bit, which gives the byte order of the checksums. */
const LOG_SIGN = 0x377f0682 >>> 1;

/**
 * Whether a database's log holds more changes after the pages that SQLite has read from it. SQLite stops silently at the first
 * damaged page, and later overwrites the rest. A power cut damages only the last change, which was never reported as stored.
 */
export function hasLostChanges(file: string, pageSize: number, taken: number): boolean {
  const log = openSync(file, "r");
  const read = (position: number, length: number) => {
    const bytes = Buffer.alloc(length);
    return readSync(log, bytes, 0, length, position) === length ? bytes : undefined;
  };
  try {
    const head = read(0, LOG_HEAD + PAGE_HEAD);
    if (!head) return false;
    // pages of an earlier round are in the database already, and carry another mark
    const mark = isWhole(head) ? head.subarray(16, 24) : head.subarray(LOG_HEAD + 8, LOG_HEAD + 16);
    let changes = 0;
    for (let position = LOG_HEAD + taken * (PAGE_HEAD + pageSize); ; position += PAGE_HEAD + pageSize) {
      const page = read(position, PAGE_HEAD);
      if (!page) return changes > 1;
      const endsChange = page.readUInt32BE(4) > 0;
      if (endsChange && page.subarray(8, 16).equals(mark)) changes++;
    }
  } finally {
    closeSync(log);
  }
}

/** Whether the head of a log is undamaged, by the checksums at its end. */
function isWhole(head: Buffer): boolean {
  const word = (index: number) =>
    head.readUInt32BE(0) & 1 ? head.readUInt32BE(index * 4) : head.readUInt32LE(index * 4);
  let [first, second] = [0, 0];
  for (let index = 0; index < 6; index += 2) {
    first = (first + word(index) + second) >>> 0;
    second = (second + word(index + 1) + first) >>> 0;
  }
  const isLog = head.readUInt32BE(0) >>> 1 === LOG_SIGN;
  return isLog && first === head.readUInt32BE(24) && second === head.readUInt32BE(28);
}
