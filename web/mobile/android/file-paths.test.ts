import { expect, it } from "vitest";
import { convertBaseDirectory, setDataFolder } from "./file-paths.ts";

setDataFolder("data/");

it.each([
  ["{DownloadDirectory}\\x.pdf", "data/Download/x.pdf"],
  ["{ReportTemplateFolder}//x.pdf", "data/Download/x.pdf"],
  ["{TroubleshootDocumentDirectory}/a..b.pdf", "data/TroubleshootDocuments/a..b.pdf"],
  ["{UploadDirectory}", "data/{UploadDirectory}"],
])("finds %s at %s", (stored, path) => {
  expect(convertBaseDirectory(stored)).toBe(path);
});

it.each(["{UploadDirectory}/../key", "{DownloadDirectory}\\..\\..\\key", ".."])("refuses %s", (path) => {
  expect(() => convertBaseDirectory(path)).toThrow("leaves its folder");
});
