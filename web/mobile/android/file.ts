import type { Entry } from "#container/page/bridge-types";
import { ask, reasonOf } from "./bridge.ts";
import { convertBaseDirectory, setDataFolder } from "./file-paths.ts";
import { KLORPlugin } from "./general-plugin.ts";

/** The parameters of all file commands; each command reads only some of them. */
export interface FileParameters {
  FileName?: string;
  FilePath?: string;
  WriteContent?: string;
  isBase64Encoded?: boolean;
  /** The text may hold more than ASCII. Without this, each character becomes one byte. */
  isQuillsheet?: boolean;
  DestinationPath?: string;
  TargetFileName?: string;
  MimeType?: string;
}

export interface Reply {
  Status: boolean;
  Result: string;
}

const NOT_FOUND = 1;
const LISTED = ["{DownloadDirectory}", "{UploadDirectory}", "{TroubleshootDocumentDirectory}"];
const MIME_TYPES: Record<string, string> = {
  pdf: "application/pdf",
  doc: "application/msword",
  docx: "application/msword",
  ppt: "application/vnd.ms-powerpoint",
  pptx: "application/vnd.ms-powerpoint",
  xls: "application/vnd.ms-excel",
  xlsx: "application/vnd.ms-excel",
  rtf: "application/rtf",
  wav: "audio/x-wav",
  gif: "image/gif",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  png: "image/png",
  txt: "text/plain",
  htm: "text/html",
  html: "text/html",
  mpg: "video/*",
  mpeg: "video/*",
  mpe: "video/*",
  mp4: "video/*",
  avi: "video/*",
};

/** The device's files. Each command returns a text that says how it went, and never throws. */
export const FILEIO = {
  async init(): Promise<void> {
    try {
      const { root, dataFolder, externalDataFolder } = await ask("FileSystem", "open");
      const isCopiedToCloud = nativeBridge.device.platform === "iOS";
      const folder = decodeURIComponent((externalDataFolder ?? dataFolder).replace(root, ""));
      setDataFolder(isCopiedToCloud ? "NoCloud/" : folder);
    } catch (failure) {
      console.error(`FileSystem init failure code: ${reasonOf(failure)}`);
      throw new Error(`The file system could not be opened (${reasonOf(failure)})`);
    }
  },

  __convertBaseDirectory: convertBaseDirectory,

  readTextFile: ({ FileName }: FileParameters) =>
    attempt(async () => ask("FileSystem", "readText", place(FileName)), "File Not Found"),

  readFile: ({ FileName }: FileParameters) =>
    attempt(async () => {
      const address = await ask("FileSystem", "readDataAddress", place(FileName));
      return address.slice(address.indexOf("base64,") + "base64,".length);
    }, "File Not Found"),

  writeTextFile: ({ FileName, WriteContent = "", isBase64Encoded, isQuillsheet }: FileParameters) =>
    attempt(
      async () => {
        const content = isBase64Encoded ? atob(WriteContent) : WriteContent;
        await ask("FileSystem", "write", place(FileName), content, isQuillsheet === true ? "text" : "bytes");
        return "Successfully written to file";
      },
      (code) => `FileIO Error Code: ${code}`,
    ),

  writeLine: ({ FileName, WriteContent = "" }: FileParameters) =>
    attempt(
      async () => {
        await ask("FileSystem", "append", place(FileName), WriteContent);
        return "Successfully appended to file";
      },
      (code) => `File Not Found: ${code}`,
    ),

  copyFile: ({ FilePath, DestinationPath, TargetFileName }: FileParameters) =>
    attempt(async () => {
      const source = await ask("FileSystem", "file", place(FilePath), false);
      const folder = await ask("FileSystem", "folder", place(folderOrUpload(DestinationPath)), true);
      await ask("FileSystem", "copy", source.path, folder.path, TargetFileName || source.name);
      return "File copied successfully";
    }, "File Not Found"),

  deleteFile: ({ FilePath }: FileParameters) =>
    attempt(async () => {
      await ask("FileSystem", "remove", place(FilePath));
      return "File deleted successfully";
    }, "File Not Found"),

  fileInfo: ({ FilePath }: FileParameters) =>
    attempt(async () => JSON.stringify(await informationOf(place(FilePath))), "File Not Found"),

  dirInfo: ({ FilePath }: FileParameters) =>
    attempt(async () => {
      const folder = await ask("FileSystem", "folder", place(FilePath), true);
      return JSON.stringify({ FilePath: folder.address });
    }, "File Not Found"),

  async openFile({ FilePath }: FileParameters): Promise<Reply> {
    const found = await FILEIO.fileInfo({ FilePath });
    if (!found.Status) return found;
    const { FilePath: address, FileExtension } = JSON.parse(found.Result) as Information;
    try {
      const type = MIME_TYPES[FileExtension.toLowerCase()] ?? "*/*";
      await ask("FileOpener", "open", decodeURIComponent(address), type);
      return { Status: true, Result: "File opened successfully" };
    } catch (failure) {
      const { status, message } = failure as { status?: number; message?: string };
      const Result = `Error status: ${status} - Error message: ${message}`;
      console.error(Result);
      return { Status: false, Result };
    }
  },

  /** Lists the names of the files in one of the base folders. */
  async listFiles({ FilePath = "" }: FileParameters): Promise<Reply> {
    const token = FilePath.replace("/", "");
    if (!LISTED.includes(token)) return { Status: true, Result: "[]" };
    const entries = await ask("FileSystem", "list", place(`${token}/`)).catch((): Entry[] => []);
    return { Status: true, Result: JSON.stringify({ FileList: entries.map(({ name }) => `${token}/${name}`) }) };
  },

  /** Lets the technician choose a file, and copies it to the destination. */
  async browseAndCopyFile({ DestinationPath, MimeType }: FileParameters): Promise<Reply> {
    const destination = folderOrUpload(DestinationPath);
    let folder: Entry;
    try {
      folder = await ask("FileSystem", "folder", place(destination), true);
    } catch {
      const errorMessage = "Unable to find destination directory.";
      return { Status: false, Result: JSON.stringify({ error: true, errorCode: 999, errorMessage }) };
    }
    try {
      const chosen = await KLORPlugin.fileChooser({ mimeType: MimeType || "*/*", destPath: folder.address });
      const { FileName } = JSON.parse(chosen) as { FileName: string };
      const copy = { OriginalFileName: FileName, FilePath: destination + FileName };
      return { Status: true, Result: JSON.stringify([copy]) };
    } catch (failure) {
      return { Status: false, Result: reasonOf(failure) };
    }
  },
};

interface Information {
  FilePath: string;
  FileSizeInBytes: number;
  IsReadOnly: "false";
  CreatedDateTime: string;
  LastModifiedDateTime: string;
  FileExtension: string;
}

/** What the device knows about a file. The file system keeps no creation time, so the last change stands in for it. */
async function informationOf(path: string): Promise<Information> {
  const { address, name } = await ask("FileSystem", "file", path, false);
  const { size, modified } = await ask("FileSystem", "info", path);
  return {
    FilePath: address,
    FileSizeInBytes: size,
    IsReadOnly: "false",
    CreatedDateTime: modified,
    LastModifiedDateTime: modified,
    FileExtension: /\.([^.]*)$/.exec(name)?.[1] ?? "",
  };
}

function place(path: string | undefined): string {
  if (!path) throw { code: NOT_FOUND };
  return convertBaseDirectory(path);
}

function folderOrUpload(path: string | undefined): string {
  const folder = path || "{UploadDirectory}/";
  return folder.endsWith("/") ? folder : `${folder}/`;
}

async function attempt(work: () => Promise<string>, failure: string | ((code: number) => string)): Promise<Reply> {
  try {
    return { Status: true, Result: await work() };
  } catch (reason) {
    const code = (reason as { code?: number }).code ?? NOT_FOUND;
    return { Status: false, Result: typeof failure === "string" ? failure : failure(code) };
  }
}
