import type { TemplateResult } from "lit-html";
import {
  type Attachment,
  attachmentOf,
  type FileStore,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { type Defaults, define, Grid, type Model } from "#toolkit/toolkit";
import { drawAttachment } from "./attachment-row.ts";

/** How long the "Delete" button stays after the next touch, in milliseconds: that touch may be the tap on the button. */
const OFFER_STAYS = 250;

/** A list of files. Files can be selected, and a swipe to the left on one offers to delete it. */
export class AttachmentList extends Grid {
  static override readonly options: Defaults<AttachmentList> = {
    ...Grid.options,
    hideHeaders: true,
    autoHeight: true,
    itemHeight: null,
    disableSelection: true,
  };

  readonly mayDelete: boolean = false;
  #swipedId?: string;

  override initialize(): void {
    this.setColumns([{ renderer: (_value, record) => this.#drawAttachment(attachmentOf(record)) }]);
    super.initialize();
    if (this.mayDelete) this.on("itemswipe", this.#offerDeletion, this, { own: true });
  }

  #drawAttachment(attachment: Attachment): TemplateResult {
    const store = this.getStore() as FileStore;
    return drawAttachment(attachment, {
      isConnected: store.isConnected,
      isChosen: store.__isChoosing ? store.__isChosen(attachment) : undefined,
      isSwiped: this.#swipedId === attachment.Id,
    });
  }

  #offerDeletion(_list: this, _index: number, _row: HTMLElement, record: Model, event: { direction: string }): void {
    const { Id, isHere } = attachmentOf(record);
    if (event.direction === "left" && isHere) this.#showOffer(Id);
  }

  #showOffer(id?: string): void {
    this.#swipedId = id;
    this.__draw();
    if (!id) return;
    const end = () => setTimeout(() => this.#swipedId === id && this.#showOffer(), OFFER_STAYS);
    document.addEventListener("pointerdown", end, { once: true, capture: true, signal: this.__lifetime });
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview.AttachmentList",
  "dpx.delivery.attachmentlist",
  AttachmentList,
);
