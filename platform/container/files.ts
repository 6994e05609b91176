import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { appendFile, copyFile, mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, parse } from "node:path";
import type { Entry, FileFailure } from "#container/page/bridge-types";

const BASE_FOLDERS: Record<string, string> = {
  "{ReportTemplateFolder}": "Download",
  "{DownloadDirectory}": "Download",
  "{TroubleshootDocumentDirectory}": "TroubleshootDocuments",
  "{UploadDirectory}": "Upload",
  "{QueueDirectory}": "Queue",
};

const FAILURE_CODES: Record<string, FileFailure["code"]> = {
  ENOENT: 1,
  EACCES: 2,
  EPERM: 2,
  EROFS: 9,
  ENOSPC: 10,
  EISDIR: 11,
  ENOTDIR: 11,
  EEXIST: 12,
};

/**
 * An application's files below one folder. A place among them is written as a base folder's name in braces and the rest
 * ("{UploadDirectory}/photo.jpg"), or as the address under which the page loads it, or as a path from the root.
 */
export class Files {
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
    return join(this.root, ...steps);
  }

  #fromRoot(path: string): string {
    const [, folder = "", rest = ""] = /^(\{\w+\})(?:\/(.*))?$/s.exec(path) ?? [];
    if (folder in BASE_FOLDERS) return `${BASE_FOLDERS[folder]}/${rest}`;
    return path.startsWith(`${this.address}/`) ? decodeURIComponent(path.slice(this.address.length)) : path;
  }

  async entry(place: string): Promise<Entry> {
    const path = this.locate(place);
    return this.#entryOf(path, (await stat(path)).isDirectory());
  }

  #entryOf(path: string, isFolder: boolean): Entry {
    const steps = path.slice(this.root.length).split(/[\\/]/).filter(Boolean);
    const address = [this.address, ...steps.map(encodeURIComponent)].join("/");
    return {
      name: steps.at(-1) ?? "",
      path: steps.join("/"),
      address: isFolder ? `${address}/` : address,
      isFolder,
    };
  }

  async makeFolder(place: string): Promise<void> {
    await mkdir(this.locate(place), { recursive: true, mode: 0o700 });
  }

  async info(place: string): Promise<{ size: number; modified: string }> {
    const { size, mtime } = await stat(this.locate(place));
    return { size, modified: mtime.toISOString() };
  }

  async read(place: string): Promise<Buffer> {
    return readFile(this.locate(place));
  }

  /** Puts a whole file in place at once, so that nobody ever meets half of it. */
  async write(place: string, content: string | Buffer): Promise<void> {
    await this.place(place, (draft) => writeFile(draft, content));
  }

  async append(place: string, text: string): Promise<void> {
    const path = this.locate(place);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await appendFile(path, text);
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
    const folder = this.locate(place);
    const entries = await readdir(folder, { withFileTypes: true });
    return entries.map((entry) => this.#entryOf(join(folder, entry.name), entry.isDirectory()));
  }

  /** Puts a file from elsewhere into a folder, beside and never over one of the same name. Answers with its name there. */
  async add(folder: string, name: string, write: (draft: string) => Promise<void>): Promise<string> {
    const { name: stem, ext } = parse(name.replace(/[/\\\p{Cc}]/gu, "_"));
    let free = stem + ext;
    for (let count = 2; existsSync(this.locate(`${folder}/${free}`)); count++) free = `${stem} ${count}${ext}`;
    await this.place(`${folder}/${free}`, write);
    return free;
  }

  /** Lets somebody write a draft, and gives it its name when it is complete. */
  async place(place: string, write: (draft: string) => Promise<void>): Promise<void> {
    const path = this.locate(place);
    const draft = join(this.root, ".drafts", randomUUID());
    await mkdir(dirname(draft), { recursive: true, mode: 0o700 });
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    try {
      await write(draft);
      await rename(draft, path);
    } finally {
      await rm(draft, { force: true });
    }
  }
}

export class OutsideRoot extends Error {
  readonly code = "EACCES";

  constructor(place: string) {
    super(`${place} is no place for files of the application`);
  }
}

/** The number by which pages know why the file system refused. */
export function failureCode(error: unknown): FileFailure["code"] {
  return FAILURE_CODES[(error as NodeJS.ErrnoException).code ?? ""] ?? 2;
}
