import { KLOR, withFallback } from "#lib/utils";
import type { AttachmentEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** A file of a record, with what the device knows of it. */
export interface FoundFile extends AttachmentEntry {
  isHere: boolean;
  /** Where the page can load the file from, as far as the device has told. */
  realPath?: string;
  /** It is a finished report. These can't be selected with others: some of their PDFs may not be here yet. */
  isDocument: boolean;
}

export interface Attachment extends FoundFile {
  /** The state of the download that the technician has asked for. */
  status: "" | "waiting" | "downloading" | "error";
}

/** Looks at one file after the other, whether it is where the list says. */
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
  // the server has no copy of what was made here: such a file can't be fetched again
  const isHere = !Id || isLocalId(Id);
  if (isHere) logger().warning(`SFAttachments table mismatch, record exists without matching file: ${Id}`);
  return { isHere, size };
}

function logger() {
  return KLOR.getLoggingService().getLogger("DPX-DEL-UTILS-ATTACHMENTS");
}
