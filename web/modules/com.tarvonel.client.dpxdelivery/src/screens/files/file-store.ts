import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { type Model, Store } from "#toolkit/toolkit";
import type { Attachment, FoundFile } from "./attachment.ts";

/**
 * The files that a list shows, whether they can be fetched now, and which of them somebody has chosen. Fires
 * "choicechange" (store) whenever the chosen files may have changed.
 */
export class FileStore extends Store {
  #isConnected = true;
  /** The ids of the chosen files, while somebody chooses. */
  #chosen?: Set<string>;

  get files(): Attachment[] {
    return this.getRange().map(attachmentOf);
  }

  /** Shows these files, and how their downloads stand at this moment. */
  showFiles(files: FoundFile[]): void {
    const statusOf = (id: string) => syncManager().downloadAttachmentOnDemandStatus(id);
    this.setData(files.map((file) => ({ ...file, status: statusOf(file.Id) })));
    this.fire("choicechange", this);
  }

  has(id: string): boolean {
    return this.getById(id) !== undefined;
  }

  showStatus(id: string, status: Attachment["status"]): void {
    this.getById(id)?.set("status", status);
  }

  get isConnected(): boolean {
    return this.#isConnected;
  }

  set isConnected(isConnected: boolean) {
    this.#isConnected = isConnected;
    this.fire("update", this);
  }

  get isChoosing(): boolean {
    return this.#chosen !== undefined;
  }

  /** Begins with nothing chosen, or ends the choice. */
  set isChoosing(isChoosing: boolean) {
    this.#chosen = isChoosing ? new Set() : undefined;
    this.#tellChoice();
  }

  get chosen(): Attachment[] {
    return this.files.filter((file) => this.isChosen(file));
  }

  /** A sync may have given the file another id since. */
  isChosen({ Id }: Attachment): boolean {
    return allIdsOf(Id).some((id) => this.#chosen?.has(id));
  }

  /** Chooses a file, or leaves it again. */
  choose(file: Attachment): void {
    if (!isSelectable(file)) return;
    if (this.isChosen(file)) for (const id of allIdsOf(file.Id)) this.#chosen?.delete(id);
    else this.#chosen?.add(file.Id);
    this.#tellChoice();
  }

  #tellChoice(): void {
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
