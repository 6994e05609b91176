import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { appendFile, copyFile, open, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, parse } from "node:path";
import { flushFile, flushFolder, makeDurableFolder } from "#container/durable-files";
import { isBeginning, storedSteps, withWholeNames } from "#container/long-names";
import type { Entry, FileFailure } from "#container/page/bridge-types";

const BASE_FOLDERS: Record<string, string> = {
  "{ReportTemplateFolder}": "Download",
  "{DownloadDirectory}": "Download",
  "{TroubleshootDocumentDirectory}": "TroubleshootDocuments",
  "{UploadDirectory}": "Upload",
  "{QueueDirectory}": "Queue",
};

/** The folder for files that are still being written. */
export const DRAFTS = ".drafts";

/** For each error of the file system, the number by which pages know it, and the reason in plain words. */
const REFUSALS: Record<string, [code: FileFailure["code"], reason: string]> = {
  ENOENT: [1, "File Not Found"],
  EACCES: [2, "The file can't be opened"],
  EPERM: [2, "The file can't be opened"],
  EROFS: [9, "Nothing can be stored on this device"],
  ENOSPC: [10, "There is no space left on this device"],
  EISDIR: [11, "The name belongs to a folder"],
  ENOTDIR: [11, "The name belongs to a file"],
  EEXIST: [12, "The file exists already"],
};

/**
 * An application's files, all below one folder. Callers name a place in one of three ways: as a base folder in braces and the
 * rest ("{UploadDirectory}/photo.jpg"), as the address from which the page loads the file, or as a path from the root.
 */
export class Files {
  /** Paths of files that are being added. */
  readonly #reserved = new Set<string>();

  /** `address` is where the page finds the root; both end without "/". */
  constructor(
    readonly root: string,
    readonly address: string,
  ) {}

  /** Where a place is on this machine. Throws when it lies outside the root. */
  locate(place: string): string {
    const path = this.#fromRoot(place.replaceAll("\\", "/").replace(/\/{2,}/g, "/"));
    const steps = path.split("/").filter(Boolean);
    if (steps.some((step) => /^\.+$/.test(step) || step.includes("\0"))) throw new OutsideRoot(place);
    return join(this.root, ...steps.flatMap(storedSteps));
  }

  #fromRoot(path: string): string {
    const [, folder = "", rest = ""] = /^(\{\w+\})(?:\/(.*))?$/s.exec(path) ?? [];
    if (folder in BASE_FOLDERS) return `${BASE_FOLDERS[folder]}/${rest}`;
    return path.startsWith(`${this.address}/`) ? decodeURIComponent(path.slice(this.address.length)) : path;
  }

  /** The path of a file on this machine. Refuses the base folders, which no file may replace. */
  #locateFile(place: string): string {
    const path = this.locate(place);
    const isFolder = [this.root, ...Object.values(BASE_FOLDERS).map((name) => join(this.root, name))].includes(path);
    if (isFolder) throw new NoFileName(place);
    return path;
  }

  async entry(place: string): Promise<Entry> {
    const path = this.locate(place);
    return this.#entryOf(path, (await stat(path)).isDirectory());
  }

  #entryOf(path: string, isFolder: boolean): Entry {
    const steps = withWholeNames(path.slice(this.root.length)).split("/").filter(Boolean);
    const address = [this.address, ...steps.map(encodeURIComponent)].join("/");
    return {
      name: steps.at(-1) ?? "",
      path: steps.join("/"),
      address: isFolder ? `${address}/` : address,
      isFolder,
    };
  }

  async makeFolder(place: string): Promise<void> {
    await makeDurableFolder(this.locate(place));
  }

  async info(place: string): Promise<{ size: number; modified: string }> {
    const { size, mtime } = await stat(this.locate(place));
    return { size, modified: mtime.toISOString() };
  }

  async read(place: string): Promise<Buffer> {
    return readFile(this.locate(place));
  }

  /** Puts a whole file in place at once, so that nobody ever reads half of it. */
  async write(place: string, content: string | Buffer): Promise<void> {
    await this.place(place, (draft) => writeFile(draft, content));
  }

  async append(place: string, text: string): Promise<void> {
    const path = this.#locateFile(place);
    await makeDurableFolder(dirname(path));
    const isNew = !existsSync(path);
    await appendFile(path, text, { flush: true });
    if (isNew) await flushFolder(dirname(path));
  }

  async copy(place: string, folder: string, name = ""): Promise<Entry> {
    const source = this.locate(place);
    const target = `${folder.replace(/[\\/]+$/, "")}/${name || basename(source)}`;
    await this.place(target, (draft) => copyFile(source, draft));
    return this.entry(target);
  }

  async remove(place: string): Promise<void> {
    await rm(this.locate(place));
  }

  async list(place: string): Promise<Entry[]> {
    return this.#entriesIn(this.locate(place));
  }

  async #entriesIn(folder: string): Promise<Entry[]> {
    const entries = await readdir(folder, { withFileTypes: true });
    const found = entries.map(async (entry) => {
      const path = join(folder, entry.name);
      const isFolder = entry.isDirectory();
      return isFolder && isBeginning(entry.name) ? this.#entriesIn(path) : [this.#entryOf(path, isFolder)];
    });
    return (await Promise.all(found)).flat();
  }

  /** Adds a file to a folder, under another name if its own is taken. Returns the name. */
  async add(folder: string, name: string, write: (draft: string) => Promise<void>): Promise<string> {
    const { name: stem, ext } = parse(name.replace(/[/\\\p{Cc}]/gu, "_"));
    let free = stem + ext;
    for (let count = 2; this.#isTaken(`${folder}/${free}`); count++) free = `${stem} ${count}${ext}`;
    const path = this.locate(`${folder}/${free}`);
    this.#reserved.add(path);
    try {
      await this.place(`${folder}/${free}`, write);
    } finally {
      this.#reserved.delete(path);
    }
    return free;
  }

  #isTaken(place: string): boolean {
    const path = this.locate(place);
    return this.#reserved.has(path) || existsSync(path);
  }

  /** Has the caller write a draft, and gives it its name when it is complete. After that, the file survives a power cut. */
  async place(place: string, write: (draft: string) => Promise<void>): Promise<void> {
    const path = this.#locateFile(place);
    const draft = join(this.root, DRAFTS, randomUUID());
    await makeDurableFolder(dirname(draft));
    await makeDurableFolder(dirname(path));
    try {
      await write(draft);
      await flushFile(draft);
      await rename(draft, path);
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    }
    await flushFolder(dirname(path));
  }
}

/** How many bytes to gather before writing: each write takes time, however small it is. */
const PIECE = 1024 * 1024;

/** Writes chunks into a new file as they come. */
export async function writeChunks(path: string, chunks: AsyncIterable<Uint8Array>): Promise<void> {
  const file = await open(path, "w");
  try {
    let piece: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of chunks) {
      piece.push(chunk);
      size += chunk.length;
      if (size < PIECE) continue;
      await file.appendFile(Buffer.concat(piece));
      [piece, size] = [[], 0];
    }
    await file.appendFile(Buffer.concat(piece));
  } finally {
    await file.close();
  }
}

/** Thrown when a path leads to a folder instead of a file. */
class NoFileName extends Error {
  readonly code = "EISDIR";

  constructor(place: string) {
    super(`${place} names no file`);
  }
}

export class OutsideRoot extends Error {
  readonly code = "EACCES";

  constructor(place: string) {
    super(`${place} is no place for files of the application`);
  }
}

/** The database's names for a full disk; the second one comes while it is opened. */
const NO_ROOM = ["SQLITE_FULL", "SQLITE_IOERR_SHMSIZE"];

/** Explains in plain words why something failed, without the paths of this machine. */
export function explain(error: unknown): string {
  const { code = "", syscall, path, message } = error as NodeJS.ErrnoException;
  if (NO_ROOM.includes(code)) return REFUSALS["ENOSPC"]![1];
  if (!syscall) return message;
  const [, reason = "The file can't be used"] = REFUSALS[code] ?? [];
  const isDraft = !path || basename(dirname(path)) === DRAFTS;
  return isDraft ? reason : `${reason}: ${basename(withWholeNames(path))}`;
}

/** The number by which pages know an error of the file system. */
export function failureCode(error: unknown): FileFailure["code"] {
  return REFUSALS[(error as NodeJS.ErrnoException).code ?? ""]?.[0] ?? 2;
}
