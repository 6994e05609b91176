/*
 * Builds the handlers for reading, writing, copying and listing the application's files, and for
 * its logs and queued reports. Paths come from the page as texts that begin with a folder in
 * braces, or as addresses given out before. Failures pass through found or written, which turn
 * them into the messages that the page gets.
 */
import { randomUUID } from "node:crypto";
import { extname } from "node:path";
import { failureCode } from "#container/files";
import { type Commands, type LaptopContext, text } from "#container/laptop/commands";

/**
 * Matches a base folder alone, with or without a slash around it: "/{QueueDirectory}/" yields
 * "{QueueDirectory}", while a folder below it doesn't match.
 */
const BASE_FOLDER = /^\/?(\{(?:DownloadDirectory|UploadDirectory|TroubleshootDocumentDirectory|QueueDirectory)\})\/?$/;

const QUEUE = "{QueueDirectory}";
/** How many reports may wait for a server. If it takes none for weeks, the oldest are deleted, since new ones tell more. */
const MOST_REPORTS = 50;

/** The files of the application. */
export function fileCommands({ workspace: { files }, device, page, log }: LaptopContext): Commands {
  return {
    "FILEIO/READTEXTFILE": ({ FileName }) => found(files.read(text(FileName)).then(String)),

    "FILEIO/WRITE": async ({ FileName, WriteContent, isBase64Encoded, isQuillsheet }) => {
      const isEncoded = text(isBase64Encoded) === "true";
      // Decoding to latin1 makes one character of each byte, so that writing as latin1 restores
      // the same bytes. With isQuillsheet they are encoded anew: the byte E4 becomes "ä" and is
      // stored as C3 A4.
      const content = isEncoded ? Buffer.from(text(WriteContent), "base64").toString("latin1") : text(WriteContent);
      const bytes = Buffer.from(content, text(isQuillsheet) === "true" ? "utf8" : "latin1");
      await written(files.write(text(FileName), bytes), "FileIO Error Code");
      return "Successfully written to file";
    },

    "FILEIO/WRITELINE": async ({ FileName, WriteContent }) => {
      await written(files.append(text(FileName), text(WriteContent)), "File Not Found");
      return "Successfully appended to file";
    },

    "FILEIO/COPYFILE": async ({ FilePath, DestinationPath, TargetFileName }) => {
      await found(files.copy(text(FilePath), text(DestinationPath) || "{UploadDirectory}", text(TargetFileName)));
      return "File copied successfully";
    },

    "FILEIO/DELETEFILE": async ({ FilePath }) => {
      await found(files.remove(text(FilePath)));
      return "File deleted successfully";
    },

    "FILEIO/OPENFILE": async ({ FilePath }) => {
      // Asked first so that a missing file is reported as such; failures of openFile keep their
      // own message.
      await found(files.info(text(FilePath)));
      await device.openFile(files.locate(text(FilePath)));
      return "File opened successfully";
    },

    "FILEIO/FILEINFO": async ({ FilePath }) => {
      const { address, name } = await found(files.entry(text(FilePath)));
      const { size, modified } = await found(files.info(text(FilePath)));
      return JSON.stringify({
        FilePath: address,
        FileSizeInBytes: size,
        IsReadOnly: "false",
        CreatedDateTime: modified,
        LastModifiedDateTime: modified,
        FileExtension: extname(name).slice(1),
      });
    },

    "FILEIO/BROWSEANDCOPYFILE": async ({ DestinationPath, MimeType }) => {
      // Without trailing slashes, "{UploadDirectory}/" and "photo.jpg" join to a path with a
      // single slash.
      const folder = (text(DestinationPath) || "{UploadDirectory}").replace(/[\\/]+$/, "");
      const name = await device.chooseFile(page, files, folder, text(MimeType) || "*/*");
      return JSON.stringify([{ OriginalFileName: name, FilePath: `${folder}/${name}` }]);
    },

    "FILEIO/LISTFILES": async ({ FilePath }) => {
      const [, folder] = BASE_FOLDER.exec(text(FilePath)) ?? [];
      if (!folder) return "[]";
      // A folder that can't be listed gives an object with an empty FileList, not the bare "[]" of
      // an unknown folder.
      const entries = await files.list(folder).catch(() => []);
      return JSON.stringify({ FileList: entries.map(({ name }) => `${folder}/${name}`) });
    },

    "FILEIO/READOPENFILE": ({ FilePath }) => log.read(text(FilePath)),

    "FILEIO/CLEARSHAREDFILE": async ({ FilePath }) => {
      await log.clear(text(FilePath));
      return "File cleared successfully";
    },

    "FILEIO/QUEUEUSAGEDATA": async ({ WriteContent }) => {
      // names begin with their time, so that the oldest comes first
      await files.write(`${QUEUE}/${Date.now()}-${randomUUID()}.json`, text(WriteContent));
      const names = (await files.list(QUEUE)).map(({ name }) => name).sort();
      // Of 52 names the first two are deleted; with 50 or fewer the slice is empty. A failed
      // deletion doesn't matter, since the new report is already stored.
      for (const name of names.slice(0, -MOST_REPORTS)) await files.remove(`${QUEUE}/${name}`).catch(() => {});
      return "Successfully written to file";
    },
  };
}

/**
 * Replaces a failure of any cause by the same message, so the cause is lost to the page.
 */
async function found<T>(work: Promise<T>): Promise<T> {
  return work.catch(() => {
    throw new Error("File Not Found");
  });
}

/**
 * Keeps the code of the failure, so the page can tell causes apart behind the same beginning.
 */
async function written(work: Promise<void>, what: string): Promise<void> {
  await work.catch((error) => {
    throw new Error(`${what}: ${failureCode(error)}`);
  });
}
