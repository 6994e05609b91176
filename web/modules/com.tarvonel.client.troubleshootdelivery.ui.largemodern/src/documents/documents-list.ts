/*
 * Draws a product's documents as a grid with type, name and state, and turns taps into events for
 * its owner. The state is the text in "online": "true" offers a download, "downloading" shows a
 * spinner, and "false" means the document is on the device. The list neither downloads nor opens
 * anything itself; whoever listens must change "online" in the store.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { ProductDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";
import { KLORGrid } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translateSearchWords } from "#toolkit/core/texts";
import { fileIcon } from "#toolkit/fields/file-icon";
import { bytesToSize, type Defaults, define, type GridOptions, type Model } from "#toolkit/toolkit";

/** A document in the list. "downloading" is never stored. */
export type ListedDocument = Omit<ProductDocument, "online"> & { online: "true" | "false" | "downloading" };

class DocumentStore extends KLORStore {}

/**
 * The documents of a product. A tap on the cloud fires "download" (list, document), a tap on a document that is on the device
 * fires "open" (list, document).
 */
export class DocumentsView extends KLORGrid {
  static override readonly options: Defaults<DocumentsView> = {
    ...KLORGrid.options,
    cls: "troubleshoot-documents",
    hideHeaders: true,
    itemHeight: 80,
    disableSelection: true,
    scrollToTopOnRefresh: false,
    flex: 1,
  };

  /**
   * The store is created here rather than in the static options, so that lists don't share one.
   * The settings come last and can replace any of these values, even the store or the columns.
   */
  protected override __prepare(settings: GridOptions): GridOptions {
    return super.__prepare({
      store: DocumentStore.create({ storeId: "documentRecordStore" }),
      ariaLabel: translateSearchWords("Documents and Files"),
      emptyText: translateSearchWords("No Docs to display."),
      columns: [
        { text: translateSearchWords("File Type"), width: 100, renderer: (_, record) => drawType(documentOf(record)) },
        {
          text: translateSearchWords("Name and Description"),
          flex: 2,
          renderer: (_, record) => drawName(documentOf(record)),
        },
        {
          text: translateSearchWords("Online"),
          width: 100,
          cls: "x-cell-sign",
          renderer: (_, record) => drawState(documentOf(record)),
        },
      ],
      ...settings,
    });
  }

  override initialize(): void {
    super.initialize();
    this.on("itemtap", this.#onTap, this, { own: true });
  }

  #onTap(_list: this, _index: number, _row: HTMLElement, record: Model, { target }: Event): void {
    // "online" holds text, and "false" would count as true in a plain test, so it is compared with
    // the exact words. A row that is "downloading" matches neither branch, which keeps a second
    // tap from starting the download again.
    const document = documentOf(record);
    // A document on the device opens from anywhere in its row, but a download needs a tap on the
    // button. closest() is needed because the tap usually hits the sign inside that button.
    if (document.online === "false") this.fire("open", this, document);
    else if (document.online === "true" && (target as Element).closest(".troubleshoot-download")) {
      this.fire("download", this, document);
    }
  }
}

/**
 * Only a cast: nothing checks the record's fields, so the store must be loaded with listed
 * documents.
 */
function documentOf(record: Model): ListedDocument {
  return record.data as unknown as ListedDocument;
}

function drawType({ Name, BodyLength }: ListedDocument): TemplateResult {
  return html`<div class="troubleshoot-type">
    <span class="x-sign ${fileIcon(Name)}" aria-hidden="true"></span><span>${bytesToSize(BodyLength)}</span>
  </div>`;
}

function drawName({ Name, Description }: ListedDocument): TemplateResult {
  // The no-break space keeps the height of the line if the name is empty.
  return html`<div class="x-row-name">${Name || "\u00a0"}</div>
    ${Description ? html`<div class="x-row-text">${Description}</div>` : nothing}`;
}

function drawState({ online }: ListedDocument): unknown {
  if (online === "downloading") {
    return html`<div class="x-spinner troubleshoot-loading" role="img" aria-label=${translateSearchWords("Downloading...")}></div>`;
  }
  // On the device already, so there is nothing to offer; a tap on the row opens it.
  if (online === "false") return nothing;
  // #onTap() finds this button by its class "troubleshoot-download", so the two must change
  // together.
  return html`<button type="button" class="x-tap-sign troubleshoot-download" aria-label=${translateSearchWords("Download")}>
    <span class="x-sign icon-cloud-download" aria-hidden="true"></span>
  </button>`;
}

const api = "com.tarvonel.client.troubleshootdelivery.ui.largemodern.api";
define(`${api}.documentStore`, "troubleshoot.documentstore", DocumentStore);
define(`${api}.DocumentsView`, "troubleshoot.documentsView", DocumentsView);
