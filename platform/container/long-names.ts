// A file system takes names of 255 bytes, which is 85 Japanese characters. A longer name is stored in pieces: the last piece is
// the file, and those before it are folders, marked by a special character at the end. Callers see only the whole name.

const LONGEST = 250;
const GOES_ON = "⋯";

/** The first characters of a name, at most 240 bytes of them. */
const BEGINNING = /^.{60}/su;

/** The names under which a file or folder is stored. */
export function storedSteps(name: string): string[] {
  if (Buffer.byteLength(name) <= LONGEST) return [name];
  const [beginning = ""] = BEGINNING.exec(name) ?? [];
  return [beginning + GOES_ON, ...storedSteps(name.slice(beginning.length))];
}

export function isBeginning(folder: string): boolean {
  return folder.endsWith(GOES_ON);
}

/** A path as the application knows it. */
export function withWholeNames(path: string): string {
  return path.replaceAll("\\", "/").replaceAll(`${GOES_ON}/`, "");
}
