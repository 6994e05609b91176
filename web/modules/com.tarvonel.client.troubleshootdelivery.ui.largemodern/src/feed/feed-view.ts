import { KLOR } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { FeedItem } from "#modules/com.tarvonel.client.offline.sal.model/src/sfchatterfeedutils";
import type {
  Failure,
  FeedReply,
} from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";
import { findConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.troubleshootdelivery/src/engine";
import { translateSearchWords } from "#toolkit/core/texts";
import type { Button, Model } from "#toolkit/toolkit";
import { logger } from "../logger.ts";
import { refusalIn, tellFailure } from "../server-refusal.ts";
import type { ChatterFeedItemDataView } from "./feed-list.ts";
import type { WrittenPost } from "./post-dialog.ts";
import { PostDraft } from "./post-draft.ts";

/** A text that the device keeps until the server has it. */
type KeptPost = WrittenPost & { draft: PostDraft };

/** Milliseconds between two looks at the conversation, and at the connection. */
const REFRESH = 60_000;
const CHECK = 1000;
export const FEED_TAB = "chatterTab";

/** Shows colleagues' posts about a product, updates them while they are on screen, and sends new posts and replies. */
export abstract class FeedView extends View {
  /** The id and name of the product. */
  recordId = "";
  recordName = "";
  hasInternetConnection = false;
  /** Whether the org has switched conversations off. */
  chatterFunctionalityDisabledInSfdc = false;
  newChatterFeedItemButton?: Button;
  /** The conversation as it was last read. */
  #feed?: FeedReply;
  #refresh?: ReturnType<typeof setInterval>;
  #check?: ReturnType<typeof setInterval>;
  /** Counts the posts that the server has answered: a feed that was requested before such an answer lacks the post. */
  #answeredPosts = 0;

  protected abstract get __feedList(): ChatterFeedItemDataView;
  get troubleShootDeliveryEngine(): DeliveryEngineImpl {
    return this.deliveryEngine as DeliveryEngineImpl;
  }

  /** Whether the technician sees the conversation. */
  get #isFeedShown(): boolean {
    return !this.isDestroyed && !this.isHidden() && this.down("troubleshoot.chatter")?.isHidden() === false;
  }

  getFeedRecords(recordId = this.recordId, isRefresh = false): void {
    const endNotice = tell(isRefresh ? "Refreshing Feeds for the product" : "Loading Feeds for the product");
    const answeredPosts = this.#answeredPosts;
    const callback = (feed: FeedReply) => {
      endNotice();
      if (answeredPosts === this.#answeredPosts) this.loadOrRefreshFeedInfoStore(feed);
    };
    void this.troubleShootDeliveryEngine.getFeedInfo({ recordId, callback });
  }

  loadOrRefreshFeedInfoStore(feed: FeedReply): void {
    if (this.isDestroyed) return;
    this.#feed = feed;
    this.__feedList.getStore()!.loadData(postsIn(feed) as object[] as Record<string, unknown>[]);
    if (!feed.isSuccess && feed.error) this.#onFailedRead(feed);
  }

  #onFailedRead(failure: Failure): void {
    if (refusalIn(failure)?.errorCode === "FUNCTIONALITY_NOT_ENABLED") {
      this.chatterFunctionalityDisabledInSfdc = true;
      this.hideTroubleShootFeatures();
    }
    if (this.#isFeedShown) tellFailure(failure);
  }

  /** Checks for new posts and for the connection while the conversation is on screen. */
  protected __followFeed(isImmediate = false): void {
    this.startChatterRefresh(isImmediate);
    if (this.#isFeedShown) this.scheduleConnectivityCheck();
    else this.stopConnectivityCheck();
  }

  startChatterRefresh(isImmediate = false): void {
    this.stopChatterRefresh();
    if (!this.#isFeedShown) return;
    logger().info("Chatter Feed Refresh Started");
    this.#refresh = setInterval(() => this.getFeedRecords(this.recordId, true), REFRESH);
    if (isImmediate) this.getFeedRecords(this.recordId, true);
  }

  stopChatterRefresh(): void {
    if (this.#refresh === undefined) return;
    clearInterval(this.#refresh);
    this.#refresh = undefined;
    logger().info(" Chatter Feed Refresh Stopped");
  }

  scheduleConnectivityCheck(): void {
    if (this.#check !== undefined) return;
    this.#check = setInterval(() => void this.checkConnectivity(), CHECK);
    void this.checkConnectivity();
  }

  stopConnectivityCheck(): void {
    clearInterval(this.#check);
    this.#check = undefined;
    logger().info("Stop Connectivity Check ");
  }

  async checkConnectivity(): Promise<void> {
    if (await findConnection()) this.enableTroubleShootFeatures();
    else this.disableTroubleShootFeatures();
  }

  enableTroubleShootFeatures(): void {
    this.#onConnection(true);
  }

  disableTroubleShootFeatures(): void {
    this.#onConnection(false);
  }

  #onConnection(isThere: boolean): void {
    this.hasInternetConnection = isThere;
    if (this.isDestroyed) return;
    this.updateFeedRecordStatus(isThere);
    this.newChatterFeedItemButton?.setDisabled(!isThere);
  }

  /** Stores in each post whether a reply is possible now. */
  updateFeedRecordStatus(connectivity: boolean): void {
    for (const post of this.__feedList.getStore()!.getRange()) post.set({ connectivity });
  }

  /** Shows the button for new posts if the tab is the conversation. */
  showTroubleShootFeatures(tabItemId?: string): void {
    if (tabItemId === FEED_TAB) this.newChatterFeedItemButton?.show();
  }

  /** Hides the button if the tab is another one. */
  hideTroubleShootFeatures(tabItemId?: string): void {
    if (tabItemId !== FEED_TAB) this.newChatterFeedItemButton?.hide();
  }

  __openLink(link: string): void {
    void request(this.__application, "DPXDELIVERY.OPEN_BROWSER", { link });
  }

  protected __writePost(): void {
    this.stopChatterRefresh();
    if (this.chatterFunctionalityDisabledInSfdc) tell("Chatter Functionality is disabled");
    else this.#openDialog(this.#keep({ content: "" }));
  }

  __writeReply(record: Model): void {
    if (this.chatterFunctionalityDisabledInSfdc) tell("Chatter Functionality is disabled");
    else if (!this.hasInternetConnection) tell("No Connectivity to post reply.");
    else this.#openDialog(this.#keep({ record, content: "" }));
  }

  /** Gives a text a draft, even if it comes from another module. */
  #keep({ record, content, draft }: WrittenPost): KeptPost {
    return { record, content, draft: draft ?? new PostDraft(this.recordId, record && String(record.get("id"))) };
  }

  #openDialog({ record, content, draft }: KeptPost): void {
    this.stopChatterRefresh();
    this.scheduleConnectivityCheck(); // a refused text also comes back while another screen is shown
    const dialog = KLOR.create("troubleshoot.newchatterpost", {
      draft,
      centerTitle: translateSearchWords(record ? "Reply" : "New Chatter Post"),
      currentFeedItemRecord: record,
      content,
      isPosted: (text) => timesIn(this.#feed, text) > 0,
      leftItemHandler: () => {
        dialog.destroy();
        draft.forget();
        this.__followFeed();
      },
      rightItemHandler: () => {
        if (!this.hasInternetConnection) return tell("No Connectivity");
        const written = dialog.getFormValues();
        dialog.destroy();
        this.__followFeed(true);
        if (record) this.saveFeedInfo(written);
        else this.saveNewPost(written);
      },
    });
    dialog.show();
  }

  saveNewPost(written: WrittenPost): void {
    this.#save(written, { type: "feedItem" });
  }

  saveFeedInfo(written: WrittenPost): void {
    this.#save(written, { type: "comment", feedItemId: String(written.record?.get("id")) });
  }

  #save(post: WrittenPost, kind: { type: "feedItem" | "comment"; feedItemId?: string }): void {
    const written = this.#keep(post);
    const { content: text, draft } = written;
    const before = timesIn(this.#feed, text);
    draft.hold();
    draft.writeAtOnce({ content: text }); // kept until the server has answered
    let failure: Failure | undefined;
    void this.troubleShootDeliveryEngine.saveFeedInfo({
      ...kind,
      recordId: this.recordId,
      text,
      fault: (reason) => {
        failure = reason;
        if (refusalIn(reason)) this.#giveBack(written, reason);
      },
      callback: (feed) => {
        this.#answeredPosts++;
        this.loadOrRefreshFeedInfoStore(feed);
        if (failure && refusalIn(failure)) return;
        // the post may have arrived, and only the answer been lost
        if (failure && timesIn(feed, text) <= before) this.#giveBack(written, failure);
        else draft.forget();
      },
    });
  }

  /** Opens the text again, even over another screen, so that nobody has to write it twice. */
  #giveBack(written: KeptPost, failure: Failure): void {
    this.#openDialog(written);
    if (failure.error) tellFailure(failure);
    else tell("No Connectivity");
  }
}

function tell(text: string): () => void {
  return KLOR.Msg.toast({ text: translateSearchWords(text) });
}

function postsIn(feed?: FeedReply): FeedItem[] {
  return (feed && "data" in feed && feed.data?.feedItems) || [];
}

/** How many posts and comments have this text. */
function timesIn(feed: FeedReply | undefined, text: string): number {
  const entries = postsIn(feed).flatMap((post) => [post, ...post.comments]);
  return entries.filter(({ message }) => message.text?.trim() === text.trim()).length;
}
