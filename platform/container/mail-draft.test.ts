/*
 * Writes drafts into a temporary folder and reads the finished message back, to check that
 * attachment names arrive whole in its headers and that a subject survives being split into
 * encoded words.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { Device } from "#container/device";
import { Files } from "#container/files";
import { allOff } from "#container/switches";

const folder = mkdtempSync(join(tmpdir(), "mail-"));
afterAll(() => rmSync(folder, { recursive: true }));

it("keeps the whole names of files and a readable subject in strict mail programs", async () => {
  const files = new Files(folder, "/files/device");
  // The last name has 304 bytes, 100 characters of three bytes each and the ending, which is more
  // than common file systems take.
  const places = ["Photo (2).jpg", "Customer's pump.pdf", `${"写真".repeat(50)}.jpg`].map((name) => `Upload/${name}`);
  for (const place of places) await files.write(place, "x");
  const open = vi.fn(async () => {});
  const draft = async (subject: string) => {
    await new Device(allOff(), open).writeMail(files, "office@demo.example", subject, "", places);
    return String(await files.read("Prepared/message.eml"));
  };

  expect((await draft("")).match(/(?<=filename\*=|Subject:).*/g)).toEqual([
    " ",
    "UTF-8''Photo%20%282%29.jpg",
    "UTF-8''Customer%27s%20pump.pdf",
    `UTF-8''${encodeURIComponent("写真".repeat(50))}.jpg`,
  ]);
  expect(open).toHaveBeenCalledWith(join(folder, "Prepared/message.eml"));
  const subject = "Wartung der Abfüllanlage 😀 in Halle 7";
  const words = (await draft(subject)).match(/=\?UTF-8\?B\?\S+\?=/g)!;
  expect(Math.max(...words.map((word) => word.length))).toBeLessThanOrEqual(75);
  // Each word is decoded by itself, so a character cut in two would come out damaged. Eleven
  // characters of four bytes make 60 in base64, and 72 with the 12 around them.
  expect(words.map((word) => Buffer.from(word.slice(10, -2), "base64")).join("")).toBe(subject);
});
