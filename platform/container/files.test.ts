import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { Files } from "#container/files";
import type { Desk, Outcome } from "#container/laptop/commands";
import { fileCommands } from "#container/laptop/file-commands";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "files-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function run(method: string, parameters: object): Promise<unknown> {
  const files = new Files(join(folder, "files"), "/files/ferrodesk");
  const commands = fileCommands({ workspace: { files } } as unknown as Desk);
  try {
    return await commands[`FILEIO/${method}`]!({ ...parameters });
  } catch (error) {
    return { Status: false, Result: (error as Error).message } satisfies Outcome;
  }
}

const write = (FileName: string, WriteContent: string, form = {}) => run("WRITE", { FileName, WriteContent, ...form });
const onDisk = (path: string) => readFileSync(join(folder, "files", path));

it("writes texts, bytes and base64, and leaves nothing of a longer file", async () => {
  await write("{UploadDirectory}/a.txt", "a much longer text", { isQuillsheet: true });
  await write("{UploadDirectory}\\\\a.txt", "Łódź", { isQuillsheet: true });
  await write("{ReportTemplateFolder}/b.bin", "\u0141\u00ff");
  await write("{TroubleshootDocumentDirectory}/c.bin", "/wA=", { isBase64Encoded: true });
  expect(onDisk("Upload/a.txt").toString()).toBe("Łódź");
  expect([...onDisk("Download/b.bin")]).toEqual([0x41, 0xff]);
  expect([...onDisk("TroubleshootDocuments/c.bin")]).toEqual([0xff, 0]);
});

it("appends, copies, lists and deletes", async () => {
  await run("WRITELINE", { FileName: "{UploadDirectory}/a.txt", WriteContent: "one" });
  await run("WRITELINE", { FileName: "{UploadDirectory}/a.txt", WriteContent: "two" });
  await run("COPYFILE", {
    FilePath: "{UploadDirectory}/a.txt",
    DestinationPath: "{DownloadDirectory}",
    TargetFileName: "b 1%.txt",
  });
  expect(await run("READTEXTFILE", { FileName: "{DownloadDirectory}/b 1%.txt" })).toBe("onetwo");
  expect(await run("LISTFILES", { FilePath: "{DownloadDirectory}" })).toBe(
    '{"FileList":["{DownloadDirectory}/b 1%.txt"]}',
  );
  expect(await run("LISTFILES", { FilePath: "{UploadDirectory}/sub" })).toBe("[]");

  const { FilePath } = JSON.parse((await run("FILEINFO", { FilePath: "{DownloadDirectory}/b 1%.txt" })) as string);
  expect(FilePath).toBe("/files/ferrodesk/Download/b%201%25.txt");
  expect(await run("DELETEFILE", { FilePath })).toBe("File deleted successfully");
  expect(await run("DELETEFILE", { FilePath })).toEqual({ Status: false, Result: "File Not Found" });
});

it.each([
  ["WRITE", { FileName: "{UploadDirectory}/../../evil.txt", WriteContent: "x" }, "FileIO Error Code: 2"],
  ["WRITE", { FileName: "..\\evil.txt", WriteContent: "x" }, "FileIO Error Code: 2"],
  ["COPYFILE", { FilePath: "{UploadDirectory}/a.txt", TargetFileName: "../../../evil.txt" }, "File Not Found"],
  ["READTEXTFILE", { FileName: "/files/ferrodesk/%2e%2e/%2e%2e/etc/passwd" }, "File Not Found"],
])("%s stays inside: %o", async (method, parameters, Result) => {
  await write("{UploadDirectory}/a.txt", "x");
  expect(await run(method, parameters)).toEqual({ Status: false, Result });
  expect(readdirSync(folder)).toEqual(["files"]);
  expect(readdirSync(join(folder, "files/Upload"))).toEqual(["a.txt"]);
});
