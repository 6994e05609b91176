/*
 * Draws the conversation about a product and turns taps in it into events. The store wraps each
 * feed item in a model whose two computed fields give the author's name and a formatted time. The
 * list's template draws a row from that model, while the comments within the row are drawn
 * straight from the feed's own data. One tap handler on the list tells replies from links and
 * fires an event, which the surrounding tab hands to the `FeedView` above it.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import type {
  FeedEntry,
  FeedItem,
  MessageSegment,
  Timestamps,
} from "#modules/com.tarvonel.client.offline.sal.model/src/sfchatterfeedutils";
import { KLORContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import {
  KLORList,
  type KLORListOptions,
  KLORModel,
  KLORStore,
} from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translateSearchWords } from "#toolkit/core/texts";
import { type Defaults, define, type Model, type ModelField, type Row } from "#toolkit/toolkit";
import { FeedView } from "./feed-view.ts";

/** A post as the list shows it. */
interface ShownPost extends Pick<FeedItem, "id" | "message" | "comments"> {
  /**
   * The display name, not the user object of the feed item. The entries in `comments` keep their
   * user objects, so `drawComment` reads `user.displayName` itself.
   */
  user?: string;
  timestamp: string;
}

class Post extends KLORModel {
  /**
   * Both conversions ignore the field's own value and read the whole post, which must still have
   * the shape of a feed item, with `user` as an object.
   */
  static override readonly fields: readonly ModelField[] = [
    { name: "user", convert: (_, post) => (post as unknown as FeedItem).user.displayName },
    { name: "timestamp", convert: (_, post) => formattedTimeStamp((post as unknown as FeedItem).timestamps) },
  ];
}

export class ChatterFeedRecordStore extends KLORStore {
  static override readonly options: Defaults<ChatterFeedRecordStore> = { ...KLORStore.options, model: Post };
}

/**
 * Colleagues' posts about a product, each with its comments. A tap on "Reply" fires "reply" (list, post), a tap on a link in a
 * comment fires "link" (list, address).
 */
export class ChatterFeedItemDataView extends KLORList {
  /**
   * The options are shared by all lists of this class, so the store is made per list in
   * `__prepare` instead.
   */
  static override readonly options: Defaults<ChatterFeedItemDataView> = {
    ...KLORList.options,
    cls: "troubleshoot-feed",
    itemHeight: null,
    onItemDisclosure: false,
    disableSelection: true,
    // the technician may be reading
    scrollToTopOnRefresh: false,
    itemTpl: (post: Row) => drawPost(post as unknown as ShownPost),
  };

  /**
   * The caller's settings are spread last, so a store or empty text given there replaces the one
   * made here.
   */
  protected override __prepare(settings: KLORListOptions): KLORListOptions {
    const store = ChatterFeedRecordStore.create({ storeId: "feedItemRecordStore" });
    return super.__prepare({ store, emptyText: translateSearchWords("No Feeds to display."), ...settings });
  }

  override initialize(): void {
    super.initialize();
    // The role "feed" belongs together with the role "article" that `__rowRole` gives the rows:
    // assistive technology expects articles inside a feed.
    this.__bodyElement.role = "feed";
    this.on("itemtap", this.#onTap, this, { own: true });
  }

  protected override get __rowRole(): string {
    return "article";
  }

  #onTap(_list: this, _index: number, _row: HTMLElement, post: Model, { target }: Event): void {
    // A tap may land on an element inside a button, so the search goes upwards from the target. A
    // tap on plain text finds no button and fires nothing. Every button without the class
    // "feed-reply" counts as a link, so a new kind of button in a row needs its own branch before
    // the last one.
    const link = (target as Element).closest<HTMLElement>("button");
    if (link?.classList.contains("feed-reply")) this.fire("reply", this, post);
    else if (link) this.fire("link", this, link.dataset["address"]);
  }
}

/** The tab with the conversation. Its view opens links, and has people write. */
class Chatter extends KLORContainer {
  static override readonly options: Defaults<Chatter> = { ...KLORContainer.options, layout: "fit" };

  override initialize(): void {
    super.initialize();
    const list = this.add<ChatterFeedItemDataView>(ChatterFeedItemDataView.create());
    // The view is looked up when the event arrives, because this container need not have a parent
    // yet while it initializes. It must sit inside a `FeedView` by the time of the first tap.
    list.on("reply", (_list, post: Model) => this.up(FeedView)!.__writeReply(post));
    list.on("link", (_list, address: string) => this.up(FeedView)!.__openLink(address));
  }
}

/**
 * The post's own text is drawn as one plain string, so only comments have links to tap. The reply
 * button is drawn without regard to the connection; `__writeReply` checks that after the tap.
 */
function drawPost({ user, timestamp, message, comments }: ShownPost): TemplateResult {
  return html`<div class="feed-item">
    ${drawHead(user, timestamp)}
    <div class="feed-text">${message.text}</div>
    ${comments.map(drawComment)}
    <button type="button" class="feed-reply">${translateSearchWords("Reply")}</button>
  </div>`;
}

function drawComment({ user, timestamps, message }: FeedEntry): TemplateResult {
  return html`<div class="feed-comment">
    ${drawHead(user.displayName, formattedTimeStamp(timestamps))}
    <div class="feed-text">${message.segments?.map(drawSegment) ?? nothing}</div>
  </div>`;
}

function drawHead(author: string | undefined, time: string): TemplateResult {
  return html`<div class="feed-head"><span class="feed-time">${time}</span><span>${author}</span></div>`;
}

/**
 * A link becomes a button that carries its address in `data-address`, where `#onTap` reads it;
 * without a url the address is an empty string. A hashtag gets a space on both sides to keep it
 * apart from its neighbours. Segments of other types appear as plain text.
 */
function drawSegment({ type, text, url }: MessageSegment): unknown {
  if (type === "Link") return html`<button type="button" class="feed-link" data-address=${url ?? ""}>${text}</button>`;
  if (type === "Hashtag") return html` <span class="feed-hashtag">${text}</span> `;
  return text;
}

/** The time on the technician's clock. */
function formattedTimeStamp({ modifiedDate, createdDate }: Timestamps): string {
  // An edited entry shows the time of its last change. With `||`, an empty modified date also
  // falls back to the creation date, and if both are missing the result is an empty string.
  const time = modifiedDate || createdDate;
  return time ? DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(time)) : "";
}

const api = "com.tarvonel.client.troubleshootdelivery.ui.largemodern.api";
// The second argument is the name by which other code creates or finds the class. `FeedView` looks
// for "troubleshoot.chatter" to decide whether the conversation is on screen, so with another name
// there it would never refresh.
define(`${api}.ChatterFeedRecordStore`, "troubleshoot.chatterfeedrecordstore", ChatterFeedRecordStore);
define(`${api}.ChatterFeedItemDataView`, "troubleshoot.chatterfeeditemdataview", ChatterFeedItemDataView);
define(`${api}.Chatter`, "troubleshoot.chatter", Chatter);
