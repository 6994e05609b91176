import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import {
  type AttachmentOptions,
  attachmentOf,
  RecordFiles,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { define, type ItemSettings, type Model } from "#toolkit/toolkit";
import { FileList } from "./file-list.ts";

/** The files of a record, of one kind. */
export class AttachmentDocumentView extends TransactionView {
  #files!: RecordFiles;

  get recordId(): string | undefined {
    return this.getOption("detailId") as string | undefined;
  }

  protected override updateOptions(options: ViewOptions & AttachmentOptions): void {
    this.#files = new RecordFiles(this, options);
    this.setViewInfo({
      windowTitle: translate("TODO", options.showImages ? "Attached Images/Videos" : "Attached Documents"),
      backText: translate("TODO", "Back"),
      menuItems: this.__getMenuItems(),
    });
  }

  __getMenuItems(): ItemSettings[] {
    const files = this.#files;
    const button = { xtype: "klor.button", ui: "klor-menu-button" };
    const mayAdd = files.options.allowAttachmentDelete && this.recordId;
    return [
      { xtype: "klor.label", cls: "klor-actions-menu-label", text: translate("TODO", "Attachment Actions") },
      { ...button, text: translate("TAG0081", "Select"), handler: () => files.letChoose(true) },
      { ...button, text: translate("TAG0027", "Add"), hidden: !mayAdd, handler: () => void files.add() },
    ];
  }

  override ready(): unknown {
    // the engine has loaded the record anew
    if (this.down("#files")) return this.#files.refresh();
    const files = this.#files;
    this.add([
      { xtype: "dpx.delivery.attachmentselectionbar", cls: "dpx-thumb-bar", docked: "bottom", files },
      FileList.create({
        itemId: "files",
        cls: "klor-list",
        ariaLabel: translate("TODO", "Attachments"),
        emptyText: translate("TAG0062", "No records found"),
        store: files.store,
        listeners: { select: (_list: FileList, row: Model) => files.tap(attachmentOf(row)) },
      }),
    ]);
    // who chooses files sees nothing else to do
    files.store.on("choicechange", () => this.#showMenuBar(!files.store.isChoosing));
    return files.open();
  }

  #isMenuBarShown = true;

  #showMenuBar(isShown: boolean): void {
    if (this.#isMenuBarShown === isShown) return;
    this.#isMenuBarShown = isShown;
    this.setViewInfo({ hideMenuBar: !isShown });
  }

  override handleHardwareBack(): boolean {
    const { isChoosing } = this.#files.store;
    if (isChoosing) this.#files.letChoose(false);
    return isChoosing;
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.attachmentview.AttachmentDocumentView",
  undefined,
  AttachmentDocumentView,
);
