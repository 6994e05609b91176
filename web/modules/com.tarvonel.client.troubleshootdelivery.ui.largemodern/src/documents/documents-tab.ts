/*
 * Fills the documents list of a product and does the work behind its two events. load() asks the
 * device and the server at the same time, and both answers end in #show(). A download is kept in
 * the map outside the class, so a tab that is created later finds it there, marks the document as
 * "downloading" and waits for the same promise. Whatever the result, #mark() writes it into the
 * store, from which the list draws its state.
 */
import { KLOR } from "#lib/utils";
import { placeOf } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files/attachment";
import { openFile } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files/open-file";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { File } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type {
  Failure,
  ProductDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";
import { productDocumentFile } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/product-document-file";
import { KLORContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translateSearchWords } from "#toolkit/core/texts";
import { type Defaults, define, type Store } from "#toolkit/toolkit";
import { FeedView } from "../feed/feed-view.ts";
import { tellFailure } from "../server-refusal.ts";
import { DocumentsView, type ListedDocument } from "./documents-list.ts";

/**
 * The running downloads, by the ids of their documents. Each resolves to whether the document is still only "online"
 * afterwards. They outlive the screen, since big files take longer than anybody stays on it.
 */
const downloads = new Map<string, Promise<"true" | "false">>();

/** The tab with the documents and manuals of the view's product, which downloads and opens them. */
export class Documents extends KLORContainer {
  static override readonly options: Defaults<Documents> = { ...KLORContainer.options, layout: "fit" };

  #list!: DocumentsView;

  override initialize(): void {
    super.initialize();
    this.#list = this.add<DocumentsView>(DocumentsView.create());
    this.#list.on("download", (_list, document: ListedDocument) => this.#download(document));
    this.#list.on("open", (_list, document: ListedDocument) => void this.#open(document));
  }

  /**
   * The tab only works inside a FeedView, which supplies the engine and the product; outside one,
   * load() would fail.
   */
  get #view(): FeedView {
    return this.up(FeedView)!;
  }

  get #store(): Store {
    return this.#list.getStore()!;
  }

  /** Lists the documents on the device first, since the server may take its time. */
  load(): void {
    const { troubleShootDeliveryEngine: engine, recordId: parentId, recordName: productName } = this.#view;
    const endNotice = KLOR.Msg.toast({ text: translateSearchWords("Loading Troubleshoot Documents") });
    void this.#showDownloaded();
    void engine.getTroubleshootDocuments({
      productName,
      parentId,
      searchText: "Manual",
      // The notice ends before #show() tests whether the tab still exists, so it ends even if the
      // tab has been destroyed.
      callback: (documents) => {
        endNotice();
        this.#show(documents);
      },
    });
  }

  async #showDownloaded(): Promise<void> {
    const { troubleShootDeliveryEngine: engine, recordId: parentId, recordName: productName } = this.#view;
    const wanted = { parentId, productName, offlineRecordsOnly: true };
    const documents = await request(engine, "TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS", wanted);
    // If the server has answered first, its list is already in the store and must not be replaced
    // by the one from the device.
    const isFirst = !this.isDestroyed && this.#store.getCount() === 0;
    if (isFirst && Array.isArray(documents) && documents.length > 0) this.#show(documents);
  }

  /**
   * A failure is treated like an empty list: the store isn't touched, so documents found on the
   * device stay listed, and the message appears only while the tab is visible.
   */
  #show(documents: ProductDocument[] | Failure): void {
    if (this.isDestroyed) return;
    if (Array.isArray(documents) && documents.length > 0) {
      const isOnItsWay = ({ Id }: ProductDocument) => downloads.has(Id);
      // The answer doesn't know of downloads that are under way, so its "online" is replaced for
      // them. Otherwise the button would come back and allow a second download of the same
      // document.
      this.#store.loadData(documents.map((each) => (isOnItsWay(each) ? { ...each, online: "downloading" } : each)));
      for (const { Id } of documents.filter(isOnItsWay)) this.#follow(Id);
    } else if (this.element.checkVisibility()) alert("No records to display");
  }

  /** If the file has vanished from the device since it was downloaded, it is downloaded again. */
  async #open(document: ListedDocument): Promise<void> {
    const file = new File(productDocumentFile(document));
    const { isHere } = await placeOf({ Id: document.Id, file, downloaded: "true", size: 0 });
    if (isHere) void openFile(KLOR.getCurrentApplication()!, file);
    else this.#download(document);
  }

  #download(document: ListedDocument): void {
    const { Id } = document;
    // finally() runs its callback later, even for a settled promise, so the entry is in the map
    // before it can be deleted. #follow() waits for the promise after finally(), so the entry is
    // gone by the time the new state shows.
    const download = this.#fetch(document).finally(() => downloads.delete(Id));
    downloads.set(Id, download);
    this.#mark(Id, "downloading");
    this.#follow(Id);
  }

  #fetch(document: ListedDocument): Promise<"true" | "false"> {
    const { Id, Name, attType } = document;
    // A failure resolves to "true" instead of rejecting, so the document can be downloaded again
    // and #follow() needs no catch.
    return new Promise((end) => {
      void this.#view.troubleShootDeliveryEngine.downloadDocumentOnDemand({
        Id,
        Name,
        docType: attType,
        success: () => end("false"),
        fault: (failure) => {
          end("true");
          if (failure.isConnectivityError) alert("Connectivity failure");
          else tellFailure(failure);
        },
      });
    });
  }

  /**
   * Expects a download with this id in the map, so #download() must store it first and #show()
   * must filter by it.
   */
  #follow(id: string): void {
    void downloads.get(id)!.then((online) => this.#mark(id, online));
  }

  #mark(id: string, online: ListedDocument["online"]): void {
    // The document may be missing if the list has been loaded with others meanwhile; then there is
    // nothing to mark.
    if (!this.isDestroyed) this.#store.getById(id)?.set("online", online);
  }
}

/**
 * Hides the browser's own alert() in this module and shows the translated message as title and
 * text.
 */
function alert(message: string): void {
  const text = translateSearchWords(message);
  KLOR.Msg.alert({ title: text, text });
}

define("com.tarvonel.client.troubleshootdelivery.ui.largemodern.api.Documents", "troubleshoot.documents", Documents);
