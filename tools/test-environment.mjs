// What tests find around them. Everything that they start inherits it.
import { existsSync, mkdtempSync, rmSync, statfsSync } from "node:fs";
import { join } from "node:path";
import { findTestBrowser, QUICK_START } from "./chromium.mjs";

const MEMORY = "/dev/shm";
/** Bytes that all tests together need at most, and some more. */
const ROOM = 4 * 1024 ** 3;

/** Devices write each change through to their disk. In memory nobody waits for that; a test that ends a program loses nothing there. */
function useMemoryAsDisk() {
  if (process.env["TMPDIR"] || !existsSync(MEMORY)) return;
  const { bavail, bsize } = statfsSync(MEMORY);
  if (bavail * bsize < ROOM) return;
  const folder = mkdtempSync(join(MEMORY, "tests-"));
  process.env["TMPDIR"] = folder;
  // failed tests leave something behind, and interrupted ones still write
  process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
}

useMemoryAsDisk();
const browser = findTestBrowser();
if (browser) process.env["CHROMIUM"] = browser;

process.env["CHROMIUM_SWITCH"] ??= QUICK_START;
// compact scripts start sooner; with "debug" the page tells more of where something fails
process.env["LOAD_VERSION"] ??= "micro";
