import { closeSync, fsyncSync, openSync, renameSync, statSync, writeFileSync } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";

/** Windows writes its folders' entries to the disk by itself, and offers no way to force it. */
const KEEPS_FOLDERS = process.platform === "win32";

/** Writes a whole file, and returns only when it would survive a power cut. */
export function writeDurably(file: string, content: string | Buffer): void {
  const draft = `${file}.new`;
  writeFileSync(draft, content, { mode: 0o600, flush: true });
  renameSync(draft, file);
  if (KEEPS_FOLDERS) return;
  const folder = openSync(dirname(file), "r");
  fsyncSync(folder);
  closeSync(folder);
}

/** Makes a folder and the missing ones above it, so that they survive a power cut. */
export async function makeDurableFolder(path: string): Promise<void> {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  const first = await mkdir(path, { recursive: true, mode: 0o700 });
  if (!first) return;
  for (let folder = dirname(path); folder.length >= dirname(first).length; folder = dirname(folder)) {
    await flushFolder(folder);
    if (folder === dirname(folder)) return;
  }
}

/** Has the system write a file's content to the disk. */
export async function flushFile(path: string): Promise<void> {
  await flush(path, "r+");
}

/** Has the system write a folder's list of files to the disk. */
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
