// Prepares the environment of the tests. Everything that they start inherits it.
import { existsSync, mkdtempSync, rmSync, statfsSync } from "node:fs";
import { join } from "node:path";
import { findTestBrowser, QUICK_START } from "./chromium.mjs";

const MEMORY = "/dev/shm";
/** Bytes that must be free: a little more than all tests together need. */
const ROOM = 4 * 1024 ** 3;

/**
 * Puts the devices' data into memory, since they write each change through to the disk, which takes time. A test that kills a
 * program loses nothing there either.
 */
function useMemoryAsDisk() {
  if (process.env["TMPDIR"] || !existsSync(MEMORY)) return;
  const { bavail, bsize } = statfsSync(MEMORY);
  if (bavail * bsize < ROOM) return;
  const folder = mkdtempSync(join(MEMORY, "tests-"));
  process.env["TMPDIR"] = folder;
  // failed tests leave files behind, and interrupted ones may still be writing
  process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
}

useMemoryAsDisk();
const browser = findTestBrowser();
if (browser) process.env["CHROMIUM"] = browser;

process.env["CHROMIUM_SWITCHES"] ??= QUICK_START;
// compact scripts start sooner; with "debug" the page tells more about an error
process.env["LOAD_VERSION"] ??= "micro";
