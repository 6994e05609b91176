import { KLOR, withFallback } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole.ui.largemodern/src/sync-manager";
import type { AttachmentEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** A file of a record, with what the device knows of it. */
export interface Attachment extends AttachmentEntry {
  isHere: boolean;
  /** Where the page can load the file from, as far as the device has told. */
  realPath?: string;
  /** How the download stands that the technician has asked for. */
  status: "" | "waiting" | "downloading" | "error";
  /** Finished documents are not with the server yet, and are dealt with one by one. */
  isDocument: boolean;
}

/** Looks whether the files are where the list says, one after the other. */
export async function findOnDevice(entries: AttachmentEntry[], isDocument: boolean): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  for (const entry of entries) {
    const status = syncManager().downloadAttachmentOnDemandStatus(entry.Id) as Attachment["status"];
    attachments.push({ ...entry, isDocument, status, ...(await placeOf(entry)) });
  }
  return attachments;
}

type Place = Pick<Attachment, "isHere" | "realPath" | "size">;

async function placeOf({ Id, downloaded, file, size }: AttachmentEntry): Promise<Place> {
  if (downloaded !== "true") return { isHere: false, size };
  const asked = Facade.createFileRequest().execute({ operation: "INFO", file: file.getPath() });
  const info = await withFallback(
    asked.then(({ data }) => data),
    () => undefined,
  );
  if (info?.FilePath) return { isHere: true, realPath: info.FilePath, size: info.FileSizeInBytes || size };
  // the server has no copy of what was made here: such a file can't be fetched again
  const isHere = isLocalId(Id);
  if (isHere) logger().warning(`There is no file for ${Id}, where its record says ${file.getPath()}`);
  return { isHere, size };
}

function logger() {
  return KLOR.getLoggingService().getLogger("DPX-DEL-UTILS-ATTACHMENTS");
}
