import { rmSync } from "node:fs";
import { join } from "node:path";
import { Database } from "#container/database";
import { DRAFTS, Files } from "#container/files";

/** What one application keeps for one technician: an encrypted database, and the files that its records name. */
export class Workspace {
  readonly files: Files;
  #database?: Database;

  constructor(
    private readonly folder: string,
    address: string,
    private readonly key: Buffer,
    private readonly onSkipped: (error: Error) => void,
  ) {
    this.files = new Files(join(folder, "files"), address);
    // what was made for a page of an earlier run
    for (const passing of ["Prepared", DRAFTS])
      rmSync(join(this.files.root, passing), { recursive: true, force: true });
  }

  get database(): Database {
    this.#database ??= new Database(join(this.folder, "database", "klor.db"), this.key, this.onSkipped);
    return this.#database;
  }

  close(): void {
    this.#database?.close();
    this.#database = undefined;
  }
}

/** The workspaces of a run, each opened once. */
export class Workspaces {
  readonly #open = new Map<string, Workspace>();

  constructor(
    private readonly folder: string,
    private readonly key: Buffer,
    private readonly log: { write(line: string): void },
  ) {}

  /** `owner` is a technician or the device itself. Pages load the files from below "/files/<application>". */
  of(owner: string, application: string): Workspace {
    const folder = join(this.folder, owner, application);
    const workspace =
      this.#open.get(folder) ??
      new Workspace(folder, `/files/${application}`, this.key, ({ message }) => this.log.write(`SQL: ${message}`));
    this.#open.set(folder, workspace);
    return workspace;
  }

  close(): void {
    for (const workspace of this.#open.values()) workspace.close();
  }
}
