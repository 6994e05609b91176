/*
 * Shows a record's images or its other files as a section of the page. The options must come
 * first, since they create the RecordFiles object that holds the store and does the work; ready
 * then builds the list on that store and opens the files. Taps on the list arrive in one handler,
 * which sorts them by the element that was hit and passes them to RecordFiles, a menu or the sync
 * manager.
 */
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import {
  type Attachment,
  type AttachmentOptions,
  attachmentOf,
  type FileStore,
  RecordFiles,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { define, type Model } from "#toolkit/toolkit";
import { RecordSection } from "../api/record-section.ts";
import { showDescription, showOptions } from "./attachment-dialogs.ts";
import type { AttachmentList } from "./attachment-list.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.attachmentdocumentsection": typeof AttachmentDocumentSection;
  }
}

/** A section of a record's page with its images, or with its other files. */
export class AttachmentDocumentSection extends RecordSection {
  /**
   * Unset until updateOptions has run; ready, getStore and the handlers all rely on it.
   */
  #files!: RecordFiles;

  /**
   * Read from the engine at each call, since the id can be missing when the section is built.
   */
  get recordId(): string | undefined {
    return this.deliveryEngine.fileOwnerId;
  }

  updateOptions(options: AttachmentOptions): void {
    this.#files = new RecordFiles(this, options);
    this.setTitle(translatePageWords(options.showImages ? "Attached Images/Videos" : "Attached Documents"));
  }

  async ready(): Promise<void> {
    this.#build();
    // Without an id yet, the files are read again whenever the engine reports loaded data. The
    // inherited bind ends this when the section is destroyed.
    if (!this.recordId) this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", () => void this.refreshData());
    return this.#files.open();
  }

  #build(): void {
    const files = this.#files;
    // Anything but true, a missing option included, counts as no. The same option governs the
    // "Add" button below.
    const mayDelete = files.options.allowAttachmentDelete === true;
    this.addCls("dpx-attachments");
    const select = { text: translatePageWords("Select"), handler: () => files.letChoose(true) };
    this.getHeader().add({ xtype: "klor.button", ...select });
    this.add([
      { xtype: "dpx.delivery.attachmentselectionbar", files },
      {
        xtype: "dpx.delivery.attachmentlist",
        ariaLabel: this.getTitle(),
        mayDelete,
        emptyText: translatePage("TAG0062", "No records found"),
        store: files.store,
        listeners: { itemtap: this.onDetailRecordSelect.bind(this) },
      },
    ]);
    if (!mayDelete) return;
    const add = { text: translatePage("TAG0027", "Add"), handler: () => void files.add() };
    this.add({ cls: "dpx-add", items: [{ xtype: "klor.button", iconCls: "icon-plus", ...add }] });
  }

  getStore(): FileStore {
    return this.#files.store;
  }

  async refreshData(): Promise<void> {
    await this.#files.refresh();
  }

  // Other modules delete, share and add files by themselves, and leave the rest to these

  onDeleteAttachmentsSuccess(): void {
    // The refresh is started but not awaited, so selecting ends at once.
    void this.refreshData();
    this.#files.letChoose(false);
  }

  /** The list is notified of the new file. */
  onFileSelectedForUpload(): void {}

  onFileSelectedForUploadError(reason: unknown): void {
    this.#files.explain(reason);
  }

  onDetailRecordSelect(_list: AttachmentList, _index: number, row: HTMLElement, record: Model, event: Event): void {
    const attachment = attachmentOf(record);
    // Looks from the touched element upwards, because a tap usually hits the icon inside the
    // button and not the button that carries the class.
    const isOn = (marker: string) => (event.target as Element).closest(`.dpx-attachment-${marker}`) !== null;
    // A tap on no special control, the download and retry icons included, goes to RecordFiles as a
    // tap on the file.
    if (isOn("options-icon")) this.#showOptions(attachment, row);
    else if (isOn("delete-icon")) void this.#files.delete([attachment]);
    else if (isOn("cancel-text")) this.#cancelDownload(attachment);
    else this.#files.tap(attachment);
  }

  #cancelDownload({ Id, status }: Attachment): void {
    // A download may have begun or ended since the row was drawn, so any other status is left
    // alone.
    if (status !== "waiting") return;
    syncManager().cancelAttachmentDownloadOnDemand(Id);
    // With an empty status, the row of a file that isn't on the device offers the download again.
    this.#files.store.__showStatus(Id, "");
  }

  #showOptions(attachment: Attachment, row: HTMLElement): void {
    const files = this.#files;
    // The keys are untranslated texts, which showOptions translates. Spreading false or undefined
    // adds nothing, so "Delete" is missing where deleting isn't allowed.
    showOptions(row, {
      "View Name and Description": () => showDescription(attachment),
      Share: () => void files.share([attachment]),
      ...(files.options.allowAttachmentDelete && { Delete: () => void files.delete([attachment]) }),
    });
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview.AttachmentDocumentSection",
  "dpx.delivery.attachmentdocumentsection",
  AttachmentDocumentSection,
);
