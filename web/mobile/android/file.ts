import type { Entry } from "#container/page/bridge-types";
import { Answer, type Callbacks } from "#lib/utils/answer";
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

/** Our own code awaits the reply. Offices' scripts pass callbacks. */
interface FileCommand extends Callbacks<[Reply], [Error]> {
  operationData?: FileParameters | null;
}

/** Why the device couldn't do something: files have codes, and programs that should open them have a status. */
interface Reason {
  code?: number;
  status?: number;
  message?: string;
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

/** The device's files. Each command replies with a text that says how it went. */
export const FILEIO = {
  async init(onSuccess?: () => void, onError?: (reason: string) => void): Promise<void> {
    try {
      const { root, dataFolder, externalDataFolder } = await ask("FileSystem", "open");
      const isCopiedToCloud = nativeBridge.device.platform === "iOS";
      const folder = decodeURIComponent((externalDataFolder ?? dataFolder).replace(root, ""));
      setDataFolder(isCopiedToCloud ? "NoCloud/" : folder);
      onSuccess?.();
    } catch (failure) {
      if (onError) return onError(reasonOf(failure));
      console.error(`FileSystem init failure code: ${reasonOf(failure)}`);
      throw new Error(`The file system could not be opened (${reasonOf(failure)})`);
    }
  },

  __convertBaseDirectory: convertBaseDirectory,

  readTextFile: command(async ({ FileName }) => ask("FileSystem", "readText", place(FileName)), "File Not Found"),

  readFile: command(async ({ FileName }) => {
    const address = await ask("FileSystem", "readDataAddress", place(FileName));
    return address.slice(address.indexOf("base64,") + "base64,".length);
  }, "File Not Found"),

  writeTextFile: command(
    async ({ FileName, WriteContent = "", isBase64Encoded, isQuillsheet }) => {
      const content = isBase64Encoded ? atob(WriteContent) : WriteContent;
      await ask("FileSystem", "write", place(FileName), content, isQuillsheet === true ? "text" : "bytes");
      return "Successfully written to file";
    },
    ({ code = NOT_FOUND }) => `FileIO Error Code: ${code}`,
  ),

  writeLine: command(
    async ({ FileName, WriteContent = "" }) => {
      await ask("FileSystem", "append", place(FileName), WriteContent);
      return "Successfully appended to file";
    },
    ({ code = NOT_FOUND }) => `File Not Found: ${code}`,
  ),

  copyFile: command(async ({ FilePath, DestinationPath, TargetFileName }) => {
    const source = await ask("FileSystem", "file", place(FilePath), false);
    const folder = await ask("FileSystem", "folder", place(folderOrUpload(DestinationPath)), true);
    await ask("FileSystem", "copy", source.path, folder.path, TargetFileName || source.name);
    return "File copied successfully";
  }, "File Not Found"),

  deleteFile: command(async ({ FilePath }) => {
    await ask("FileSystem", "remove", place(FilePath));
    return "File deleted successfully";
  }, "File Not Found"),

  fileInfo: command(async ({ FilePath }) => JSON.stringify(await informationOf(place(FilePath))), "File Not Found"),

  dirInfo: command(async ({ FilePath }) => {
    const folder = await ask("FileSystem", "folder", place(FilePath), true);
    return JSON.stringify({ FilePath: folder.address });
  }, "File Not Found"),

  openFile: command(
    async ({ FilePath }) => {
      const { FilePath: address, FileExtension } = await informationOf(place(FilePath));
      const type = MIME_TYPES[FileExtension.toLowerCase()] ?? "*/*";
      await ask("FileOpener", "open", decodeURIComponent(address), type);
      return "File opened successfully";
    },
    ({ status, message }) => {
      if (status === undefined) return "File Not Found";
      const explanation = `Error status: ${status} - Error message: ${message}`;
      console.error(explanation);
      return explanation;
    },
  ),

  /** Lists the names of the files in one of the base folders. */
  listFiles: command(async ({ FilePath }) => {
    const token = (FilePath || "").replace("/", "");
    if (!LISTED.includes(token)) return "[]";
    const entries = await ask("FileSystem", "list", place(`${token}/`)).catch((): Entry[] => []);
    return JSON.stringify({ FileList: entries.map(({ name }) => `${token}/${name}`) });
  }),

  /** Lets the technician choose a file, and copies it to the destination. */
  browseAndCopyFile: command(async ({ DestinationPath, MimeType }) => {
    const destination = folderOrUpload(DestinationPath);
    let folder: Entry;
    try {
      folder = await ask("FileSystem", "folder", place(destination), true);
    } catch {
      const errorMessage = "Unable to find destination directory.";
      throw new Error(JSON.stringify({ error: true, errorCode: 999, errorMessage }));
    }
    const chosen = await KLORPlugin.fileChooser({ mimeType: MimeType || "*/*", destPath: folder.address });
    const { FileName } = JSON.parse(chosen) as { FileName: string };
    return JSON.stringify([{ OriginalFileName: FileName, FilePath: destination + FileName }]);
  }),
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

/** Without an explanation for its failures, a command passes them on. All others tell them in their reply. */
function command(
  work: (parameters: FileParameters) => Promise<string>,
  explain?: string | ((reason: Reason) => string),
) {
  const carryOut = async (parameters: FileParameters): Promise<Reply> => {
    try {
      return { Status: true, Result: await work(parameters) };
    } catch (reason) {
      if (explain === undefined) throw new Error(reasonOf(reason));
      return { Status: false, Result: typeof explain === "string" ? explain : explain(reason as Reason) };
    }
  };
  return (asked: FileCommand): Promise<Reply> =>
    Answer.of(carryOut(asked.operationData ?? {})).tell(asked, undefined, (failure) => [failure as Error]);
}
