import { escapeMarkup, KLOR, packageName } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { File } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type {
  Failure,
  ProductDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";
import { storedFileName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/stored-file-name";
import { KLORTabPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { type Button, type Component, define, type Item, type Model, type TabPanelOptions } from "#toolkit/toolkit";
import type { DocumentsView, ListedDocument } from "./documents/documents-view.ts";
import "./documents/documents-view.ts";
import "./feed/feed-list.ts";
import "./feed/post-dialog.ts";
import type { ChatterFeedItemDataView } from "./feed/feed-list.ts";
import { FeedView } from "./feed/feed-view.ts";
import { tellFailure } from "./server-refusal.ts";
import { translate } from "./translate.ts";

interface TroubleshootTabs extends TabPanelOptions {
  /** Stand behind the tabs. */
  tabBarItems?: Item[];
}

class TroubleshootMain extends KLORTabPanel<TroubleshootTabs> {
  protected override initialize(): void {
    super.initialize();
    this.getTabBar().add(this.settings.tabBarItems ?? []);
  }
}

type WorkOrder = Record<string, { fieldvalue?: { key: string; value: string } } | undefined> & { Name?: unknown };

/** What helps with the product of a work order: its documents and manuals, and what colleagues write about it. */
export class TroubleshootHomeView extends FeedView {
  /** The product's name. */
  recordName = "";
  #tabs?: TroubleshootMain;
  /** A list that is read again meanwhile still shows them as on their way. */
  readonly #downloads = new Set<string>();

  override ready(): void {
    this.#readProduct(this.getOption("KLOR_record") as WorkOrder | undefined);
    this.#tabs = this.add<TroubleshootMain>({
      xtype: "troubleshoot.troubleshootmainview",
      items: [
        {
          xtype: "troubleshoot.documents",
          itemId: "DocumentsTab",
          title: translate("Documents and Files"),
          items: this.#documents,
        },
        { itemId: "separator", title: "|" },
        { xtype: "troubleshoot.chatter", itemId: "chatterTab", title: translate("Chatter"), items: this.#feed },
      ],
      tabBarItems: [
        { xtype: "klor.spacer" },
        {
          xtype: "klor.button",
          itemId: "newChatterFeedItemButton",
          text: translate("New Post"),
          hidden: true,
          handler: () => this.writePost(),
        },
      ],
    });
    this.#tabs.getTab(this.#tabs.getAt(1)!)?.disable();
    this.newChatterFeedItemButton = this.#tabs.getTabBar().down<Button>("#newChatterFeedItemButton");
    this.#tabs.on("activeitemchange", (_tabs, tab: Component) => this.#onTab(tab.getItemId()!));
    this.getTroubleshootDocuments();
  }

  #readProduct(order?: WorkOrder): void {
    if (!order) {
      const message = "Did you come from elsewhere..? No Work Order Record passed to engine ";
      throw Object.assign(new Error(message), { name: "ProductIdNotFoundException", record: order });
    }
    const product = order[packageName("Product__c")]?.fieldvalue;
    if (!product) return;
    this.recordId = product.key;
    this.recordName = product.value;
    this.setViewInfo({
      windowTitle: `${translate("Troubleshooting")} - ${escapeMarkup(product.value)}`,
      backText: escapeMarkup(String(order.Name ?? "")),
      subTitle: "",
      hideContextMenu: true,
      menuItems: [],
    });
  }

  get #documents(): Item {
    return {
      xtype: "troubleshoot.documentsView",
      listeners: {
        download: (_list: unknown, document: ListedDocument) => this.#download(document),
        open: (_list: unknown, document: ListedDocument) => this.#open(document),
      },
    };
  }

  get #feed(): Item {
    return {
      xtype: "troubleshoot.chatterfeeditemdataview",
      listeners: {
        reply: (_list: unknown, post: Model) => this.writeReply(post),
        link: (_list: unknown, address: string) => this.openLink(address),
      },
    };
  }

  get #documentList(): DocumentsView {
    return this.down<DocumentsView>("troubleshoot.documentsView")!;
  }

  protected override get feedList(): ChatterFeedItemDataView {
    return this.down<ChatterFeedItemDataView>("troubleshoot.chatterfeeditemdataview")!;
  }

  protected override get isFeedShown(): boolean {
    return !this.isDestroyed && !this.isHidden() && this.#tabs?.getActiveItem()?.getItemId() === "chatterTab";
  }

  #onTab(tab: string): void {
    this.newChatterFeedItemButton?.setHidden(!this.isFeedShown);
    this.#followFeed();
    if (tab === "chatterTab") this.getFeedRecords();
    else this.getTroubleshootDocuments();
  }

  #followFeed(): void {
    this.startChatterRefresh();
    if (this.isFeedShown) this.scheduleConnectivityCheck();
    else this.stopConnectivityCheck();
  }

  override onShow(): void {
    this.#followFeed();
  }

  override onHide(): void {
    this.stopChatterRefresh();
    this.stopConnectivityCheck();
  }

  override destroy(): void {
    this.onHide();
    super.destroy();
  }

  /** What is on the device can be opened at once; the server may take its time. */
  getTroubleshootDocuments(): void {
    KLOR.Msg.toast({ text: translate("Loading Troubleshoot Documents") });
    void this.#showDownloaded();
    void this.troubleShootDeliveryEngine.getTroubleshootDocuments({
      productName: this.recordName,
      parentId: this.recordId,
      searchText: "Manual",
      callback: (documents) => this.#showDocuments(documents),
    });
  }

  async #showDownloaded(): Promise<void> {
    const wanted = { parentId: this.recordId, offlineRecordsOnly: true };
    const documents = await request(this.troubleShootDeliveryEngine, "TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS", wanted);
    const isWanted = !this.isDestroyed && this.#documentList.getStore()!.getCount() === 0;
    if (isWanted && Array.isArray(documents) && documents.length > 0) this.#showDocuments(documents);
  }

  #showDocuments(documents: ProductDocument[] | Failure): void {
    if (this.isDestroyed) return;
    if (Array.isArray(documents) && documents.length > 0) {
      const isOnItsWay = ({ Id }: ProductDocument) => this.#downloads.has(Id);
      this.#documentList
        .getStore()!
        .loadData(documents.map((each) => (isOnItsWay(each) ? { ...each, online: "downloading" } : each)));
    } else if (!this.isHidden()) this.#tell("No records to display");
  }

  #download({ Id, Name, attType }: ListedDocument): void {
    this.#downloads.add(Id);
    this.#mark(Id, "downloading");
    void this.troubleShootDeliveryEngine.downloadDocumentOnDemand({
      Id,
      Name,
      docType: attType,
      success: () => this.#endDownload(Id, "false"),
      fault: (failure) => {
        this.#endDownload(Id, "true");
        if (failure.isConnectivityError) this.#tell("Connectivity failure");
        else tellFailure(failure);
      },
    });
  }

  #endDownload(id: string, online: "true" | "false"): void {
    this.#downloads.delete(id);
    this.#mark(id, online);
  }

  #mark(id: string, online: ListedDocument["online"]): void {
    if (!this.isDestroyed) this.#documentList.getStore()!.getById(id)?.set("online", online);
  }

  #open({ Id, Name }: ListedDocument): void {
    const file = new File(`{TroubleshootDocumentDirectory}/${storedFileName(Id, Name)}`);
    void request(this.application, "DPXDELIVERY.OPEN_ATTACHMENT", { file });
  }

  #tell(message: string): void {
    const text = translate(message);
    KLOR.Msg.alert({ title: text, text });
  }
}

const api = "com.tarvonel.client.troubleshootdelivery.ui.largemodern.api";
define(`${api}.TroubleshootMain`, "troubleshoot.troubleshootmainview", TroubleshootMain);
define(`${api}.TroubleshootHomeView`, "troubleshoot.home", TroubleshootHomeView);
