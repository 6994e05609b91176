/*
 * Runs a log against a real temporary directory and checks that a failed write goes to the console
 * instead of being thrown, and that the same instance recovers by itself.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { Log } from "#container/log";

it("fails nobody where it can't be written, and goes on where it can again", async () => {
  const shown = vi.spyOn(console, "error").mockReturnValue();
  const folder = join(mkdtempSync(join(tmpdir(), "log-")), "log");
  writeFileSync(folder, "a file in its place");
  const log = new Log(folder);
  log.write("first");
  expect(shown).toHaveBeenCalledWith(expect.stringContaining("first"), expect.anything());

  rmSync(folder);
  log.write("second");
  // The "sv" locale gives year-month-day in local time, as the file's name does. An ISO string
  // would give the UTC day.
  const today = new Date().toLocaleDateString("sv");
  expect(await log.read(`ConsoleError${today}.log`)).toMatch(/Z second\n$/);
  rmSync(join(folder, ".."), { recursive: true });
});
