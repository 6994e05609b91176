/**
 * Counts new files that have no row yet, since a file is stored a little before its row. Until then, the folders must
 * not be tidied up.
 */
let underWay = 0;

/** Runs work that stores a file and then writes the row that names it. */
export async function addFile<Result>(work: () => Promise<Result>): Promise<Result> {
  underWay++;
  try {
    return await work();
  } finally {
    underWay--;
  }
}

export function areFilesBeingAdded(): boolean {
  return underWay > 0;
}

let latest = 0;

/** The time in milliseconds for a file's id, or a little later if another file has that already. */
export function timeForId(): number {
  latest = Math.max(Date.now(), latest + 1);
  return latest;
}
