import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";

/**
 * Keeps every other container away from a data folder, until the answer is called. The machine itself takes the lock back
 * when its holder dies, however suddenly. Nothing when another container works there.
 */
export function lockFolder(dataFolder: string): (() => void) | undefined {
  mkdirSync(dirname(dataFolder), { recursive: true });
  const lock = new Sqlite(`${dataFolder}.lock`, { timeout: 0 });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return () => lock.close();
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === "SQLITE_BUSY") return undefined;
    throw error;
  }
}
