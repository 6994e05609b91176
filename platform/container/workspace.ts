import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { Database, isDamage } from "#container/database";
import { DRAFTS, Files } from "#container/files";
import { derive } from "#container/installation";
import { isLocal } from "#container/network";
import { SealedFile } from "#container/sealed-file";

/** What one application keeps for one technician: an encrypted database, and the files that its records name. */
export class Workspace {
  readonly files: Files;
  #database?: Database;
  #mayBePutAside = false;

  constructor(
    private readonly folder: string,
    address: string,
    private readonly key: Buffer,
    private readonly onSkipped: (error: Error) => void,
  ) {
    this.files = new Files(join(folder, "files"), address);
    // delete files that were made for pages of an earlier run
    for (const passing of ["Prepared", DRAFTS])
      rmSync(join(this.files.root, passing), { recursive: true, force: true });
  }

  get database(): Database {
    this.#database ??= new Database(join(this.folder, "database", "klor.db"), this.key, this.onSkipped);
    return this.#database;
  }

  /** Whether the database has turned out to be damaged. Also closes it, so that another attempt can read what is left. */
  takeDamage(): boolean {
    try {
      if (!this.database.isDamaged) return false;
    } catch (error) {
      if (!isDamage(error)) return false;
    }
    this.close();
    this.#mayBePutAside = true;
    return true;
  }

  /** Whether the technician has been told that this database is damaged. */
  get mayBePutAside(): boolean {
    return this.#mayBePutAside;
  }

  /** Starts over with an empty workspace. The old one is kept beside it, in a folder of its own. */
  putAside(): void {
    this.close();
    this.#mayBePutAside = false;
    renameSync(this.folder, `${this.folder}-damaged-${new Date().toISOString().replace(/\D/g, "")}`);
  }

  close(): void {
    this.#database?.close();
    this.#database = undefined;
  }
}

/** What a technician's pages keep in their local storage. */
export interface Preferences {
  technician: string;
  store: SealedFile<Record<string, string>>;
}

/** Characters that can't stand in a folder's name. */
const UNFIT = /[^\w.-]/g;

/** The workspaces of a run, each opened once. */
export class Workspaces {
  readonly #open = new Map<string, Workspace>();

  /** `key` is the installation's key. */
  constructor(
    private readonly folder: string,
    private readonly key: Buffer,
    private readonly log: { write(line: string): void },
  ) {}

  /**
   * The name of a technician's folder. The identity address ends in the ids of the org and its user, which stay the same when
   * the org gets another login address. Demonstrations all share the same ids, so they are told apart by their address.
   */
  ownerOf(loginUrl: string, identity: string): string {
    const ids = `-${identity.split("/").slice(-2).join("-")}`.replace(UNFIT, "_");
    const name = new URL(loginUrl).host.replace(UNFIT, "_") + ids;
    if (isLocal(loginUrl) || !existsSync(this.folder) || existsSync(join(this.folder, name))) return name;
    return readdirSync(this.folder).find((known) => known.endsWith(ids)) ?? name;
  }

  /** `owner` is a technician or the device itself. Pages load the files from below "/files/<application>". */
  of(owner: string, application: string): Workspace {
    const folder = join(this.folder, owner, application);
    const workspace =
      this.#open.get(folder) ??
      new Workspace(folder, `/files/${application}`, derive(this.key, "database"), ({ message }) =>
        this.log.write(`SQL: ${message}`),
      );
    this.#open.set(folder, workspace);
    return workspace;
  }

  preferencesOf(owner: string): Preferences {
    mkdirSync(join(this.folder, owner), { recursive: true, mode: 0o700 });
    const file = join(this.folder, owner, "preferences");
    return { technician: owner, store: new SealedFile(file, derive(this.key, "preferences")) };
  }

  close(): void {
    for (const workspace of this.#open.values()) workspace.close();
  }
}
