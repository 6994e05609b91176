import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { type Model, Store } from "#toolkit/toolkit";
import type { Attachment, FoundFile } from "./attachment.ts";
import { isImage, isVideo } from "./file-names.ts";

/**
 * The files in a list, whether there is a connection to download them, and which of them the technician has selected. Fires
 * "choicechange" (store) whenever the selection may have changed.
 */
export class FileStore extends Store {
  #isConnected = true;
  /** The ids of the selected files. Missing while no files are being selected. */
  #chosen?: Set<string>;

  get files(): Attachment[] {
    return this.getRange().map(attachmentOf);
  }

  /** Shows these files with the current states of their downloads. */
  __showFiles(files: FoundFile[]): void {
    const statusOf = (id: string) => syncManager().downloadAttachmentOnDemandStatus(id);
    this.setData(files.map((file) => ({ ...file, status: statusOf(file.Id) })));
    this.#describeRows();
    this.fire("choicechange", this);
  }

  __has(id: string): boolean {
    return this.getById(id) !== undefined;
  }

  __showStatus(id: string, status: Attachment["status"]): void {
    this.getById(id)?.set("status", status);
  }

  get isConnected(): boolean {
    return this.#isConnected;
  }

  set isConnected(isConnected: boolean) {
    this.#isConnected = isConnected;
    this.#describeRows();
    this.fire("update", this);
  }

  get __isChoosing(): boolean {
    return this.#chosen !== undefined;
  }

  /** Starts a selection with no files, or ends it. */
  set __isChoosing(isChoosing: boolean) {
    this.#chosen = isChoosing ? new Set() : undefined;
    this.#tellChoice();
  }

  get __chosen(): Attachment[] {
    return this.files.filter((file) => this.__isChosen(file));
  }

  /** Compares all ids of the file, since a sync may have given it a new one. */
  __isChosen({ Id }: Attachment): boolean {
    return allIdsOf(Id).some((id) => this.#chosen?.has(id));
  }

  /** Selects a file, or deselects it. */
  __choose(file: Attachment): void {
    if (!isSelectable(file)) return;
    if (this.__isChosen(file)) for (const id of allIdsOf(file.Id)) this.#chosen?.delete(id);
    else this.#chosen?.add(file.Id);
    this.#tellChoice();
  }

  /** Lists of other modules find in the rows themselves what can be done with a file, and whether it is selected. */
  #describeRows(): void {
    for (const { data } of this.getRange()) {
      const file = data as unknown as Attachment;
      const flags = {
        connected: this.#isConnected,
        isImage: isImage(file.name),
        isVideo: isVideo(file.name),
        isSelectMode: this.__isChoosing,
        isSelected: this.__isChosen(file),
        allowSelect: !file.isDocument,
      };
      for (const [name, flag] of Object.entries(flags)) data[name] = String(flag);
    }
  }

  #tellChoice(): void {
    this.#describeRows();
    this.fire("update", this);
    this.fire("choicechange", this);
  }
}

export function attachmentOf(record: Model): Attachment {
  return record.data as unknown as Attachment;
}

export function isSelectable({ isHere, realPath, isDocument }: Attachment): boolean {
  return isHere && Boolean(realPath) && !isDocument;
}
