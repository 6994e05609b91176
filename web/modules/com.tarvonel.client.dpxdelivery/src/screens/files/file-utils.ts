import { BaseObject } from "#lib/api";
import { Deferred, type Outcome, succeeds } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens/sync-manager";
import type { AttachmentEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { Model } from "#toolkit/toolkit";
import { placeOf } from "./attachment.ts";
import { isImage, isImageOrVideo, isVideo } from "./file-names.ts";

/** An entry in the list of a record's files, with its state on the device. */
export interface CompletedEntry extends AttachmentEntry {
  /** "true" if there was a connection. */
  connected?: string;
  /** The state of its download. */
  status?: string;
  /** Where the page can load the file from, or null if the device hasn't said so yet. */
  realPath?: string | null;
}

/** Helps other modules with their own lists of files. */
export class FileUtils extends BaseObject {
  readonly isImage = isImage;
  readonly isVideo = isVideo;
  readonly isImageOrVideo = isImageOrVideo;

  /** Never fails. */
  checkConnectivity(): Outcome<boolean> {
    return succeeds(syncManager().checkConnectivity());
  }

  /** Checks whether the file is on the device, and resolves with the same entry, updated. */
  async getFileInfo<Entry extends Partial<CompletedEntry>>(entry: Entry): Promise<Entry> {
    return complete(entry);
  }

  /** Resolves with two values: where the file is, and whether the device has it. */
  getRealPath(row?: Model): Outcome<string | null | undefined> {
    const outcome = new Deferred<string | null | undefined>();
    const { Id, file, downloaded } = (row?.data ?? {}) as Partial<CompletedEntry>;
    void this.getFileInfo<Partial<CompletedEntry>>({ Id, file, downloaded }).then((found) =>
      outcome.resolve(found.realPath, found.downloaded),
    );
    return outcome.promise();
  }

  /** Updates the entries one after another, and resolves with the same list. */
  async populateExtraFields(entries: CompletedEntry[]): Promise<CompletedEntry[]> {
    const connected = String(await this.checkConnectivity());
    for (const entry of entries) {
      const status = syncManager().downloadAttachmentOnDemandStatus(entry.Id);
      Object.assign(entry, { connected, status, realPath: entry.realPath || null });
      if (entry.downloaded === "true") await complete(entry);
    }
    return entries;
  }
}

async function complete<Entry extends Partial<CompletedEntry>>(entry: Entry): Promise<Entry> {
  if (!entry?.file?.getPath()) return entry; // there may be no entry at all
  const { Id = "", file, size = 0 } = entry;
  const { isHere, realPath, size: found } = await placeOf({ Id, file, size, downloaded: "true" });
  entry.realPath = realPath ?? (entry.realPath || null);
  if (realPath) Object.assign(entry, { downloaded: "true", size: found });
  else if (!isHere) entry.downloaded = "false";
  return entry;
}
