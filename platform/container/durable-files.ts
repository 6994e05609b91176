import { closeSync, fsyncSync, openSync, renameSync, statSync, writeFileSync } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";

/** Windows writes the entries of its folders down by itself, and refuses to be asked. */
const KEEPS_FOLDERS = process.platform === "win32";

/** Puts a whole file in place, and answers only when an empty battery can no longer take it away. */
export function writeDurably(file: string, content: string | Buffer): void {
  const draft = `${file}.new`;
  writeFileSync(draft, content, { mode: 0o600, flush: true });
  renameSync(draft, file);
  if (KEEPS_FOLDERS) return;
  const folder = openSync(dirname(file), "r");
  fsyncSync(folder);
  closeSync(folder);
}

/** Makes a folder with those above it, for good. */
export async function makeDurableFolder(path: string): Promise<void> {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  const first = await mkdir(path, { recursive: true, mode: 0o700 });
  if (!first) return;
  for (let folder = dirname(path); folder.length >= dirname(first).length; folder = dirname(folder)) {
    await flushFolder(folder);
    if (folder === dirname(folder)) return;
  }
}

/** Brings what has been written to a file onto the disk. */
export async function flushFile(path: string): Promise<void> {
  await flush(path, "r+");
}

/** Brings onto the disk which files a folder holds. */
export async function flushFolder(path: string): Promise<void> {
  if (!KEEPS_FOLDERS) await flush(path, "r");
}

async function flush(path: string, mode: "r" | "r+"): Promise<void> {
  const handle = await open(path, mode);
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}
