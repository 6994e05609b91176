import { createHmac, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { writeDurably } from "#container/durable-files";
import { refuseForeign } from "#container/foreign-files";

/** What only this installation has: the key to its database and tokens, and the id by which the server knows the device. */
export interface Installation {
  key: Buffer;
  deviceId: string;
}

/**
 * Reads the installation's key, or makes it at the first start. The key is kept beside the data folder, never in it, so that
 * nobody can read the database in a mere copy of that folder, such as a backup.
 */
export function openInstallation(dataFolder: string): Installation {
  const keyFile = `${dataFolder}.key`;
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  if (!existsSync(keyFile)) makeKey(keyFile, dataFolder);
  for (const path of [dataFolder, keyFile]) refuseForeign(path);
  const key = Buffer.from(readFileSync(keyFile, "utf8"), "hex");
  if (key.length !== 32) throw new Error(`${keyFile} holds no key`);
  return { key, deviceId: derive(key, "device").toString("hex").slice(0, 32) };
}

/** Derives a secret for one purpose from the key. Whoever learns one of these secrets learns nothing about the others. */
export function derive(key: Buffer, purpose: string): Buffer {
  return createHmac("sha256", key).update(purpose).digest();
}

function makeKey(keyFile: string, dataFolder: string): void {
  if (readdirSync(dataFolder).length > 0) {
    throw new Error(
      `${dataFolder} holds data, but its key ${keyFile} is missing. Put the key back, or use an empty folder`,
    );
  }
  mkdirSync(dirname(keyFile), { recursive: true });
  writeDurably(keyFile, randomBytes(32).toString("hex"));
}
