/*
 * Starts an installation in a fresh temporary folder and expects the start to fail once a file is
 * open to others or seems to belong to another user. `beforeEach` has already started once under
 * good conditions, so the data folder, its key and its lock exist before a test changes them.
 */
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { lockFolder } from "#container/folder-lock";
import { openInstallation } from "#container/installation";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "foreign-"));
  start();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

function start(): void {
  const dataFolder = join(folder, "data");
  // Releases the lock at once; while it is held, a second `start` would get undefined.
  lockFolder(dataFolder)!();
  openInstallation(dataFolder);
}

it.skipIf(process.platform === "win32").each([
  { name: "data", mode: 0o777 },
  { name: "data.key", mode: 0o666 },
  { name: "data.lock", mode: 0o666 },
])("refuses $name while others may write to it, but not for a user's own group", ({ name, mode }) => {
  chmodSync(join(folder, name), mode);
  expect(start).toThrow(`Other users may write to ${join(folder, name)}`);
  // 0o666 becomes 0o664: the group may still write, others may not.
  chmodSync(join(folder, name), mode & 0o775);
  expect(start).not.toThrow();
});

it.skipIf(process.platform === "win32")("refuses what another user has prepared", () => {
  vi.spyOn(process, "getuid").mockReturnValue(4711);
  expect(start).toThrow("belongs to another user");
});
