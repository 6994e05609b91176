import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { refuseForeign } from "#container/foreign-files";

/**
 * Keeps other containers away from a data folder. Returns a function that releases the folder, or undefined if another
 * container is using it. If the container dies, however suddenly, the operating system releases the lock.
 */
export function lockFolder(dataFolder: string): (() => void) | undefined {
  const file = `${dataFolder}.lock`;
  refuseForeign(dataFolder);
  mkdirSync(dirname(file), { recursive: true });
  // other users can't read the file, so they can't hold the lock
  if (!existsSync(file)) writeFileSync(file, "", { mode: 0o600 });
  refuseForeign(file);
  const lock = new Sqlite(file, { timeout: 0 });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return () => lock.close();
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === "SQLITE_BUSY") return undefined;
    throw error;
  }
}
