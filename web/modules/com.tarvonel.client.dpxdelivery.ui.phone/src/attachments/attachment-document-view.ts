/*
 * Lists the files of one record with a selection bar below, and offers menu entries for selecting
 * and adding files. The options arrive first and create the RecordFiles object, which the list,
 * the bar and the menu then share, so updateOptions has to run before ready. The first call of
 * ready builds the screen and opens the files, and later calls only refresh them. Whether files
 * are being chosen is decided in the store, and the view follows its "choicechange" event.
 */
import { KLOR } from "#lib/utils";
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import {
  AttachmentModel,
  type AttachmentOptions,
  attachmentOf,
  type FileStore,
  FileUtils,
  RecordFiles,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { define, type ItemSettings, type Model } from "#toolkit/toolkit";
import { FileList } from "./file-list.ts";

/** A record's images, or its other files. */
export class AttachmentDocumentView extends TransactionView {
  #files!: RecordFiles;
  /**
   * The state last reported by the store, so that a "choicechange" that leaves it as it was
   * doesn't set the view's info again.
   */
  #isChoosing = false;

  get recordId(): string | undefined {
    return this.getOption("detailId") as string | undefined;
  }

  protected override updateOptions(options: ViewOptions & AttachmentOptions): void {
    // Has to come before the menu is built, since __getMenuItems reads #files.
    this.#files = new RecordFiles(this, options);
    this.setViewInfo({
      windowTitle: translatePageWords(options.showImages ? "Attached Images/Videos" : "Attached Documents"),
      backText: translatePageWords("Back"),
      menuItems: this.__getMenuItems(),
    });
  }

  __getMenuItems(): ItemSettings[] {
    const files = this.#files;
    const button = { xtype: "klor.button", ui: "klor-menu-button" };
    // Adding depends on the same option as deleting, and on a record to attach to: without a
    // "detailId" the entry stays hidden.
    const mayAdd = files.options.allowAttachmentDelete && this.recordId;
    return [
      { xtype: "klor.label", cls: "klor-wizard-label", text: translatePageWords("Attachment Actions") },
      { ...button, text: translatePage("TAG0081", "Select"), handler: () => files.letChoose(true) },
      { ...button, text: translatePage("TAG0027", "Add"), hidden: !mayAdd, handler: () => void files.add() },
    ];
  }

  override ready(): unknown {
    // called again after the engine has reloaded the record
    if (this.down("#files")) return this.refreshData();
    const files = this.#files;
    this.add([
      { xtype: "dpx.delivery.attachmentselectionbar", cls: "dpx-thumb-bar", docked: "bottom", files },
      FileList.create({
        itemId: "files",
        cls: "klor-list",
        ariaLabel: translatePage("TAG0033", "Attachments"),
        emptyText: translatePage("TAG0062", "No records found"),
        store: files.store,
        listeners: { select: (_list: FileList, row: Model) => files.tap(attachmentOf(row)) },
      }),
    ]);
    this.down("#share")!.addCls("x-main-button");
    // The method is handed over unbound, so the view is passed along as its scope.
    files.store.on("choicechange", this.#followChoice, this);
    return files.open();
  }

  async refreshData(): Promise<void> {
    return this.#files.refresh();
  }

  /** While files are being selected, the menu bar is hidden. */
  #followChoice({ __isChoosing: isChoosing }: FileStore): void {
    if (isChoosing === this.#isChoosing) return;
    this.#isChoosing = isChoosing;
    this.setViewInfo({ hideMenuBar: isChoosing });
  }

  override handleHardwareBack(): boolean {
    if (!this.#isChoosing) return false;
    // The field #isChoosing is not reset here. If it were, #followChoice would see no difference
    // and return early, and the menu bar would stay hidden.
    this.#files.letChoose(false);
    return true;
  }
}

const attachmentview = "com.tarvonel.client.dpxdelivery.ui.phone.attachmentview";
define(`${attachmentview}.AttachmentDocumentView`, undefined, AttachmentDocumentView);
define(`${attachmentview}.AttachmentModel`, undefined, AttachmentModel);
KLOR.Package(attachmentview).Class("Utils", FileUtils);
