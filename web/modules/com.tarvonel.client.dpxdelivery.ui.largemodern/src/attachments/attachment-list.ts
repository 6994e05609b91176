import type { TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { define, Grid, type GridOptions, type Model } from "#toolkit/toolkit";
import type { Attachment, FoundFile } from "./attachment.ts";
import { drawAttachment, isSelectable } from "./attachment-row.ts";

/** A tap on what a swipe offers has to land before the same touch takes the offer away. */
const OFFER_STAYS = 250;

/** Files below each other. Some can be chosen, and a swipe to the left over one offers to delete it. */
export class AttachmentList extends Grid {
  static override readonly options: GridOptions & Record<string, unknown> = {
    hideHeaders: true,
    autoHeight: true,
    itemHeight: null,
    disableSelection: true,
  };

  readonly mayDelete: boolean = false;
  #isConnected = true;
  /** The ids of the chosen files, while somebody chooses. */
  #chosen?: Set<string>;
  #swipedId?: string;

  protected override initialize(): void {
    this.setColumns([{ renderer: (_value, record) => this.#drawAttachment(attachmentOf(record)) }]);
    this.setStore(KLOR.create("klor.store", {}));
    super.initialize();
    if (this.mayDelete) this.on("itemswipe", this.#offerDeletion, this, { own: true });
  }

  #drawAttachment(attachment: Attachment): TemplateResult {
    return drawAttachment(attachment, {
      isConnected: this.#isConnected,
      isChosen: this.#chosen?.has(attachment.Id),
      isSwiped: this.#swipedId === attachment.Id,
    });
  }

  get attachments(): Attachment[] {
    return this.getStore()!.getRange().map(attachmentOf);
  }

  /** Shows these files, and how their downloads stand at this moment. */
  showFiles(files: FoundFile[]): void {
    const statusOf = (id: string) => syncManager().downloadAttachmentOnDemandStatus(id);
    this.getStore()!.setData(files.map((file) => ({ ...file, status: statusOf(file.Id) })));
  }

  has(id: string): boolean {
    return this.getStore()!.getById(id) !== undefined;
  }

  showStatus(id: string, status: Attachment["status"]): void {
    this.getStore()!.getById(id)?.set("status", status);
  }

  get isConnected(): boolean {
    return this.#isConnected;
  }

  set isConnected(isConnected: boolean) {
    this.#isConnected = isConnected;
    this.draw();
  }

  get isChoosing(): boolean {
    return this.#chosen !== undefined;
  }

  /** Begins with nothing chosen, or ends the choice. */
  set isChoosing(isChoosing: boolean) {
    this.#chosen = isChoosing ? new Set() : undefined;
    this.draw();
  }

  get chosen(): Attachment[] {
    return this.attachments.filter(({ Id }) => this.#chosen?.has(Id));
  }

  /** Chooses a file, or leaves it again. */
  choose(attachment: Attachment): void {
    if (!isSelectable(attachment)) return;
    if (!this.#chosen?.delete(attachment.Id)) this.#chosen?.add(attachment.Id);
    this.draw();
  }

  #offerDeletion(_list: this, _index: number, _row: HTMLElement, record: Model, event: { direction: string }): void {
    const { Id, isHere } = attachmentOf(record);
    if (event.direction === "left" && isHere) this.#showOffer(Id);
  }

  #showOffer(id?: string): void {
    this.#swipedId = id;
    this.draw();
    if (!id) return;
    const end = () => setTimeout(() => this.#swipedId === id && this.#showOffer(), OFFER_STAYS);
    document.addEventListener("pointerdown", end, { once: true, capture: true, signal: this.lifetime });
  }
}

export function attachmentOf(record: Model): Attachment {
  return record.data as unknown as Attachment;
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview.AttachmentList",
  "dpx.delivery.attachmentlist",
  AttachmentList,
);
