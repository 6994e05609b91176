/*
 * Checks that a file name gets the time, here 7, before its last dot, or at its end when it has
 * none.
 */
import { afterEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { Attachments } from "../utils.ts";

afterEach(() => void vi.useRealTimers());

it.each([
  ["C:\\reports\\a/b.final.pdf", "a/b.final7.pdf"],
  ["{DownloadDirectory}/report.pdf", "report7.pdf"],
  ["report", "report7"],
])("puts the time into the name of %s", (path, expected) => {
  vi.useFakeTimers({ now: 7 });
  expect(Attachments.getTargetFileName(path)).toBe(expected);
});
