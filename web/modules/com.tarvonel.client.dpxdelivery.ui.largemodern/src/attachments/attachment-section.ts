import { KLOR, withFallback } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { AttachmentEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/column-values";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { define, type Model } from "#toolkit/toolkit";
import { RecordSection } from "../api/record-section.ts";
import { type Attachment, findOnDevice } from "./attachment.ts";
import { askForRetry, confirmDeletion, showDescription, showOptions } from "./attachment-dialogs.ts";
import { type AttachmentList, attachmentOf } from "./attachment-list.ts";
import { isImage, isVideo } from "./file-names.ts";
import type { SelectionBar } from "./selection-bar.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.attachmentdocumentsection": typeof AttachmentDocumentSection;
  }
}

export interface AttachmentOptions {
  showImages?: boolean;
  /** Everything else, with the documents that were finished for the record. */
  showDocuments?: boolean;
  /** Whether files can be added and deleted here. */
  allowAttachmentDelete?: boolean;
}

/** The files of a record, of one kind: here they are fetched, opened, shared, added and deleted. */
export class AttachmentDocumentSection extends RecordSection {
  #options: AttachmentOptions = {};
  #list!: AttachmentList;
  #bar!: SelectionBar;
  /** Counted, since the last one has the last word. */
  #refreshes = 0;

  updateOptions(options: AttachmentOptions): void {
    this.#options = options;
    this.setTitle(translate("TODO", options.showImages ? "Attached Images/Videos" : "Attached Documents"));
  }

  ready(): Promise<void> {
    this.#build(Boolean(this.#options.allowAttachmentDelete));
    this.#followFiles();
    this.followConnection((isConnected) => {
      this.#list.isConnected = isConnected;
    });
    return this.refreshData();
  }

  #build(mayDelete: boolean): void {
    this.addCls("dpx-attachments");
    const select = { text: translate("TODO", "Select"), handler: () => this.#letChoose(true) };
    this.getHeader().add({ xtype: "klor.button", ...select });
    this.#bar = this.add<SelectionBar>({
      xtype: "dpx.delivery.attachmentselectionbar",
      hidden: true,
      mayDelete,
      listeners: {
        cancel: () => this.#letChoose(false),
        share: () => void this.#share(this.#list.chosen),
        delete: () => void this.#delete(this.#list.chosen, true),
      },
    });
    this.#list = this.add<AttachmentList>({
      xtype: "dpx.delivery.attachmentlist",
      ariaLabel: this.getTitle(),
      mayDelete,
      emptyText: translate("TAG0062", "No records found"),
      listeners: { itemtap: this.onDetailRecordSelect.bind(this) },
    });
    if (!mayDelete) return;
    const add = { text: translate("TAG0027", "Add"), handler: () => void this.#attachNewFile() };
    this.add({ cls: "dpx-add", items: [{ xtype: "klor.button", iconCls: "icon-plus", ...add }] });
  }

  #letChoose(isChoosing: boolean): void {
    if (this.isDestroyed) return;
    this.#list.isChoosing = isChoosing;
    this.#bar.setHidden(!isChoosing);
    this.#bar.setChosen(0);
  }

  #followFiles(): void {
    const notifications = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    const follow = (name: string, hear: (recordId: string) => void) =>
      this.bind<{ request: { recordId: string } }>(notifications, name, ({ data }) => hear(data!.request.recordId));
    follow("ATTACHMENT_ON_DEMAND.STARTING", (id) => this.#list.showStatus(id, "waiting"));
    follow("ATTACHMENT_ON_DEMAND.DOWNLOADING", (id) => this.#list.showStatus(id, "downloading"));
    follow("ATTACHMENT_ON_DEMAND.ERROR", (id) => this.#list.showStatus(id, "error"));
    follow("ATTACHMENT_ON_DEMAND.FINISHED", (id) => this.#list.has(id) && void this.refreshData());
    follow("ATTACHMENTS_CHANGED", (recordId) => {
      // a sync may have given the record another id
      if (currentIdOf(recordId) === currentIdOf(this.deliveryEngine.recordId)) void this.refreshData();
    });
    this.bind(syncManager(), "SYNC_ATTACHMENTS_COMPLETED", () => void this.refreshData());
  }

  /** What can't be listed stays as it is. */
  async refreshData(): Promise<void> {
    const refresh = ++this.#refreshes;
    const { showImages, showDocuments } = this.#options;
    const isWanted = ({ name }: AttachmentEntry) => (isImage(name) || isVideo(name) ? showImages : showDocuments);
    const [documents, files] = await Promise.all([
      showDocuments ? this.#ask("DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS") : [],
      this.#ask("DPXDELIVERY.LIST_ATTACHMENTS"),
    ]);
    const shown = this.#list.attachments;
    const found = await Promise.all([
      documents ? findOnDevice(documents, true) : shown.filter(({ isDocument }) => isDocument),
      files ? findOnDevice(files.filter(isWanted), false) : shown.filter(({ isDocument }) => !isDocument),
    ]);
    if (refresh !== this.#refreshes || this.isDestroyed) return;
    this.#list.showFiles(found.flat());
    this.#bar.setChosen(this.#list.chosen.length);
  }

  #ask(name: "DPXDELIVERY.LIST_ATTACHMENTS" | "DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS") {
    const { deliveryEngine } = this;
    return withFallback(request(deliveryEngine, name, { recordId: deliveryEngine.recordId! }), () => undefined);
  }

  onDetailRecordSelect(_list: AttachmentList, _index: number, row: HTMLElement, record: Model, event: Event): void {
    const attachment = attachmentOf(record);
    const isOn = (marker: string) => (event.target as Element).closest(`.dpx-attachment-${marker}`) !== null;
    if (isOn("options-icon")) this.#showOptions(attachment, row);
    else if (isOn("delete-icon")) void this.#delete([attachment]);
    else if (isOn("cancel-text")) this.#cancelDownload(attachment);
    else if (this.#list.isChoosing) this.#choose(attachment);
    else if (attachment.isHere) this.#open(attachment);
    else void this.#download(attachment);
  }

  #choose(attachment: Attachment): void {
    this.#list.choose(attachment);
    this.#bar.setChosen(this.#list.chosen.length);
  }

  #open({ file }: Attachment): void {
    void request(this.deliveryEngine, "DPXDELIVERY.OPEN_ATTACHMENT", { file });
  }

  async #download({ Id, status }: Attachment): Promise<void> {
    const manager = syncManager();
    if (!this.#list.isConnected) {
      if (status === "" || status === "downloading") this.#tellThatOffline();
    } else if (status === "") {
      manager.downloadAttachmentOnDemand(Id);
    } else if (status === "error") {
      if ((await askForRetry()) === "retry") return manager.downloadAttachmentOnDemand(Id);
      manager.downloadAttachmentOnDemandClearError(Id);
      await this.refreshData();
    }
  }

  #tellThatOffline(): void {
    const title = translate("TAG0057", "No connection");
    const text = translate("TAG0058", "No connection. Try again later.");
    this.deliveryEngine.showMessage({ type: "WARN", title, text, buttons: ["OK"] });
  }

  #cancelDownload({ Id, status }: Attachment): void {
    if (status !== "waiting") return;
    syncManager().cancelAttachmentDownloadOnDemand(Id);
    this.#list.showStatus(Id, "");
  }

  #showOptions(attachment: Attachment, row: HTMLElement): void {
    showOptions(row, {
      "View Name and Description": () => showDescription(attachment),
      Share: () => void this.#share([attachment]),
      ...(this.#options.allowAttachmentDelete && { Delete: () => void this.#delete([attachment]) }),
    });
  }

  async #share(attachments: Attachment[]): Promise<void> {
    const paths = attachments.flatMap(({ realPath }) => realPath ?? []);
    if (paths.length > 0) await request(this.deliveryEngine, "DPXDELIVERY.SHARE_ATTACHMENTS", { attachments: paths });
    this.#letChoose(false);
  }

  async #delete(attachments: Attachment[], isSelection = false): Promise<void> {
    const { deliveryEngine } = this;
    const name = storedPart(deliveryEngine.getTargetData()?.getReferenceValueFromPath("Name"));
    if ((await confirmDeletion(String(name ?? ""), isSelection)) !== "DELETE") return;
    const data = attachments.map(({ Id, file }) => ({ Id, file }));
    const ask = { recordId: deliveryEngine.recordId!, data };
    const isDone = await withFallback(request(deliveryEngine, "DPXDELIVERY.DELETE_ATTACHMENTS", ask), () => false);
    if (!isDone) KLOR.Msg.toast({ text: translate("TODO", "The files could not be deleted.") });
    this.#letChoose(false);
  }

  /** The list hears of the new file by itself. */
  async #attachNewFile(): Promise<void> {
    const { deliveryEngine } = this;
    try {
      await request(deliveryEngine, "DPXDELIVERY.ATTACH_FILE", { recordId: deliveryEngine.recordId! });
    } catch (reason) {
      const { fileSizeExceeded, fileSizeLimitName } = reason as { fileSizeExceeded?: true; fileSizeLimitName?: string };
      if (!fileSizeExceeded) return; // mostly, no file was chosen
      const text = translate("TAG0019", "File size is greater than maximum allowed file size.");
      deliveryEngine.showMessage({ type: "ERROR", text: `${text} (${fileSizeLimitName})`, buttons: ["OK"] });
    }
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview.AttachmentDocumentSection",
  "dpx.delivery.attachmentdocumentsection",
  AttachmentDocumentSection,
);
