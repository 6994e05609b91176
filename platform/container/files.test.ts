/*
 * Drives the FILEIO commands against a real temporary folder and compares their answers with what
 * lies on the disk. The helper run builds a new Files and a new set of commands for each call, so
 * what one call leaves for the next has to be in the folder. Paths begin with a base folder in
 * braces or with the address that FILEINFO returns.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { Files } from "#container/files";
import type { CommandResult, LaptopContext } from "#container/laptop/commands";
import { fileCommands } from "#container/laptop/file-commands";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "files-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The second argument is the start of the addresses that FILEINFO gives out. It is no folder on
 * the disk.
 */
const filesHere = () => new Files(join(folder, "files"), "/files/ferrodesk");

async function run(method: string, parameters: object): Promise<unknown> {
  const files = filesHere();
  // The context holds only the files, which is all that the commands used here can rely on.
  const commands = fileCommands({ workspace: { files } } as unknown as LaptopContext);
  try {
    return await commands[`FILEIO/${method}`]!({ ...parameters });
  } catch (error) {
    // A thrown error takes the shape of a failed result, so tests compare failures the same way
    // whether a command throws or returns them.
    return { Status: false, Result: (error as Error).message } satisfies CommandResult;
  }
}

const write = (FileName: string, WriteContent: string, form = {}) => run("WRITE", { FileName, WriteContent, ...form });
/**
 * Reads past Files, so that a mistake made alike in writing and reading can't hide.
 */
const onDisk = (path: string) => readFileSync(join(folder, "files", path));

it("writes texts, bytes and base64, and leaves nothing of a longer file", async () => {
  await write("{UploadDirectory}/a.txt", "a much longer text", { isQuillsheet: true });
  // Two backslashes stand for one slash, so this replaces the longer text before it.
  await write("{UploadDirectory}\\\\a.txt", "Łódź", { isQuillsheet: true });
  // Without a flag each character becomes one byte, its lowest: U+0141 is stored as 0x41.
  await write("{ReportTemplateFolder}/b.bin", "\u0141\u00ff");
  await write("{TroubleshootDocumentDirectory}/c.bin", "/wA=", { isBase64Encoded: true });
  // The base64 holds the single byte 0xff. With both flags it is taken as the character ÿ and
  // stored as UTF-8, which makes two bytes.
  await write("{UploadDirectory}/d.txt", "/w==", { isBase64Encoded: true, isQuillsheet: true });
  expect(onDisk("Upload/a.txt").toString()).toBe("Łódź");
  expect([...onDisk("Download/b.bin")]).toEqual([0x41, 0xff]);
  expect([...onDisk("TroubleshootDocuments/c.bin")]).toEqual([0xff, 0]);
  expect(onDisk("Upload/d.txt").toString()).toBe("ÿ");
});

it("appends, copies, lists and deletes", async () => {
  await run("WRITELINE", { FileName: "{UploadDirectory}/a.txt", WriteContent: "one" });
  await run("WRITELINE", { FileName: "{UploadDirectory}/a.txt", WriteContent: "two" });
  await run("COPYFILE", {
    FilePath: "{UploadDirectory}/a.txt",
    DestinationPath: "{DownloadDirectory}",
    TargetFileName: "b 1%.txt",
  });
  // WRITELINE adds no line break, despite its name.
  expect(await run("READTEXTFILE", { FileName: "{DownloadDirectory}/b 1%.txt" })).toBe("onetwo");
  expect(await run("LISTFILES", { FilePath: "{DownloadDirectory}" })).toBe(
    '{"FileList":["{DownloadDirectory}/b 1%.txt"]}',
  );
  // A folder that doesn't exist gives a bare empty list, while an existing empty one gives an
  // object with an empty FileList.
  expect(await run("LISTFILES", { FilePath: "{UploadDirectory}/sub" })).toBe("[]");

  const { FilePath } = JSON.parse((await run("FILEINFO", { FilePath: "{DownloadDirectory}/b 1%.txt" })) as string);
  // The space becomes %20 and the percent sign %25. DELETEFILE must decode both to find the file
  // again.
  expect(FilePath).toBe("/files/ferrodesk/Download/b%201%25.txt");
  expect(await run("DELETEFILE", { FilePath })).toBe("File deleted successfully");
  expect(await run("DELETEFILE", { FilePath })).toEqual({ Status: false, Result: "File Not Found" });
});

it("keeps names that are longer than a file system takes", async () => {
  // The name has only 109 characters, but each of the 86 Japanese ones takes three bytes in UTF-8.
  // That makes 281 bytes, above the usual limit of 255.
  const name = `a1B000000000001AAA_${"写真".repeat(43)}.pdf`;
  await write(`{UploadDirectory}/${name}`, "x");
  expect(await run("LISTFILES", { FilePath: "{UploadDirectory}" })).toBe(
    JSON.stringify({ FileList: [`{UploadDirectory}/${name}`] }),
  );
  const { FilePath } = JSON.parse((await run("FILEINFO", { FilePath: `{UploadDirectory}/${name}` })) as string);
  expect(decodeURIComponent(FilePath)).toBe(`/files/ferrodesk/Upload/${name}`);
  await run("DELETEFILE", { FilePath });
  expect(await run("LISTFILES", { FilePath: "{UploadDirectory}" })).toBe('{"FileList":[]}');
});

// All three calls start before the first has finished, so each must claim its name in a way that
// the others notice. Names follow the order of the calls.
it("gives files that are added at the same moment a name each", async () => {
  const files = filesHere();
  const contents = ["1", "2", "3"];
  const names = await Promise.all(
    contents.map((content) => files.add("Upload", "image.jpg", (draft) => writeFile(draft, content))),
  );
  expect(names).toEqual(["image.jpg", "image 2.jpg", "image 3.jpg"]);
  expect(names.map((name) => onDisk(`Upload/${name}`).toString())).toEqual(contents);
});

it("never takes the place of a base folder", async () => {
  expect(await write("{DownloadDirectory}/", "x")).toEqual({ Status: false, Result: "FileIO Error Code: 11" });
  // Had the refused write put a file where the folder belongs, this one would fail.
  await write("{DownloadDirectory}/a.txt", "x");
  expect(onDisk("Download/a.txt").toString()).toBe("x");
});

it.each([
  ["WRITE", { FileName: "{UploadDirectory}/../../evil.txt", WriteContent: "x" }, "FileIO Error Code: 2"],
  ["WRITE", { FileName: "..\\evil.txt", WriteContent: "x" }, "FileIO Error Code: 2"],
  ["COPYFILE", { FilePath: "{UploadDirectory}/a.txt", TargetFileName: "../../../evil.txt" }, "File Not Found"],
  ["READTEXTFILE", { FileName: "/files/ferrodesk/%2e%2e/%2e%2e/etc/passwd" }, "File Not Found"],
])("%s stays inside: %o", async (method, parameters, Result) => {
  // The source of the COPYFILE case exists, so its "File Not Found" comes from the target that
  // leads outside.
  await write("{UploadDirectory}/a.txt", "x");
  expect(await run(method, parameters)).toEqual({ Status: false, Result });
  // Nothing may appear beside the base folder, nor, by the next check, under a changed name within
  // Upload.
  expect(readdirSync(folder)).toEqual(["files"]);
  expect(readdirSync(join(folder, "files/Upload"))).toEqual(["a.txt"]);
});
