/*
 * Checks that a refused copy still answers the caller, and how the names for copies are built.
 */
import { afterEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { AbstractClient, type Command } from "../../nativeservice.ts";
import { Attachments } from "../../utils.ts";

afterEach(() => void vi.useRealTimers());

it("tells whoever waits that the container refuses to copy", async () => {
  const refuse = ({ callback }: Command) => callback!.handler.call(callback!.context, { success: false, data: "Full" });
  const client = class extends AbstractClient {
    static override execute = refuse;
  };
  // The copy reaches the refusal through this registered class, whose `execute` answers at once
  // with a failure.
  KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
  KLOR.getLoggingService().setTargetSettings({});
  const copy = await new Promise((resolve) => Attachments.copyAttachmentIntoDownloads("report.pdf", resolve));
  expect(copy).toMatchObject({ success: false, targetPath: "{UploadDirectory}" });
});

it.each([
  ["C:\\reports\\a/b.final.pdf", "a/b.final7.pdf"],
  ["{DownloadDirectory}/report.pdf", "report7.pdf"],
  ["report", "report7"],
])("puts the time into the name of %s", (path, expected) => {
  // At 7 milliseconds, `Date.now()` puts a 7 before the last dot. A path with a backslash is split
  // only at backslashes, so `a/b` stays together.
  vi.useFakeTimers({ now: 7 });
  expect(Attachments.getTargetFileName(path)).toBe(expected);
});
