import { BaseObject } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { Facade } from "../../nativeservice.ts";

export interface CopiedFile {
  success: boolean;
  /** The token of the folder. */
  targetPath: string;
  targetFileName: string;
}

/** Copies files that were made on the device to where they can become attachments. */
export class Attachments extends BaseObject {
  /** Despite its name, copies into the folder for uploads, from which the next data sync takes the file. */
  static copyAttachmentIntoDownloads(filePath: string, callback: (copy: CopiedFile) => void): void {
    copy(filePath, "{UploadDirectory}", callback);
  }

  /** Despite its name, copies into the folder for downloads. */
  static copyAttachmentIntoUploads(filePath: string, callback: (copy: CopiedFile) => void): void {
    copy(filePath, "{DownloadDirectory}", callback);
  }

  /** The file's name with the time in it, so that no other file has the same. */
  static getTargetFileName(filePath: string): string {
    const name = filePath.split(filePath.includes("\\") ? "\\" : "/").at(-1)!;
    const end = name.lastIndexOf(".");
    return end < 0 ? `${name}${Date.now()}` : `${name.slice(0, end)}${Date.now()}${name.slice(end)}`;
  }
}

function copy(file: string, targetPath: string, callback: (copy: CopiedFile) => void): void {
  const targetFile = Attachments.getTargetFileName(file);
  const copied = Facade.createFileRequest()
    .execute({ operation: "COPY", file, targetPath, targetFile })
    .then(({ success }) => String(success) === "true");
  withFallback(copied, () => false).done((success) => callback({ success, targetPath, targetFileName: targetFile }));
}

KLOR.Package("com.tarvonel.client.offline.sal.model.utils").Class("Attachments", Attachments);
