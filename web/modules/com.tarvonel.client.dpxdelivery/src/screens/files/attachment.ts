import { KLOR, withFallback } from "#lib/utils";
import type { AttachmentEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** A file of a record, with its state on the device. */
export interface FoundFile extends AttachmentEntry {
  isHere: boolean;
  /** Where the page can load the file from, if the device has said so. */
  realPath?: string;
  /**
   * Whether the file is a finished report. Reports can't be selected with other files, since some of their PDFs may not be on
   * the device yet.
   */
  isDocument: boolean;
}

export interface Attachment extends FoundFile {
  /** The state of a download started by the technician. */
  status: "" | "waiting" | "downloading" | "error";
}

/** Checks, one by one, whether the files are where the list says. */
export async function findOnDevice(entries: AttachmentEntry[], isDocument: boolean): Promise<FoundFile[]> {
  const files: FoundFile[] = [];
  for (const entry of entries) files.push({ ...entry, isDocument, ...(await placeOf(entry)) });
  return files;
}

type Place = Pick<FoundFile, "isHere" | "realPath" | "size">;

export async function placeOf({
  Id,
  downloaded,
  file,
  size,
}: Pick<AttachmentEntry, "Id" | "downloaded" | "file" | "size">): Promise<Place> {
  if (downloaded !== "true") return { isHere: false, size };
  const asked = Facade.createFileRequest().execute({ operation: "INFO", file: file.getPath() });
  const info = await withFallback(
    asked.then(({ data }) => data),
    () => undefined,
  );
  if (info?.FilePath) return { isHere: true, realPath: info.FilePath, size: info.FileSizeInBytes || size };
  // the server has no copy of a file that was created here, so it can't be downloaded again
  const isHere = !Id || isLocalId(Id);
  if (isHere) logger().warning(`SFAttachments table mismatch, record exists without matching file: ${Id}`);
  return { isHere, size };
}

function logger() {
  return KLOR.getLoggingService().getLogger("DPX-DEL-UTILS-ATTACHMENTS");
}
