import type { TemplateResult } from "lit-html";
import {
  type Attachment,
  attachmentOf,
  type FileStore,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { define, Grid, type GridOptions, type Model } from "#toolkit/toolkit";
import { drawAttachment } from "./attachment-row.ts";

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
  #swipedId?: string;

  protected override initialize(): void {
    this.setColumns([{ renderer: (_value, record) => this.#drawAttachment(attachmentOf(record)) }]);
    super.initialize();
    if (this.mayDelete) this.on("itemswipe", this.#offerDeletion, this, { own: true });
  }

  #drawAttachment(attachment: Attachment): TemplateResult {
    const store = this.getStore() as FileStore;
    return drawAttachment(attachment, {
      isConnected: store.isConnected,
      isChosen: store.isChoosing ? store.isChosen(attachment) : undefined,
      isSwiped: this.#swipedId === attachment.Id,
    });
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

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview.AttachmentList",
  "dpx.delivery.attachmentlist",
  AttachmentList,
);
