/*
 * Builds the troubleshooting screen for the product of a work order and ties the inherited
 * conversation to what is on screen. `ready` reads the product first, then adds the tabs, keeps
 * the button for new posts where `FeedView` expects it, and loads the documents. After that, each
 * change of tab loads the content of the new tab and starts or stops the timers of the
 * conversation. Hiding or destroying the view stops them as well.
 */
import { escapeMarkup, packageName, unwrapByName } from "#lib/utils";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { KLORTabPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { type Button, type Component, define, type Item, type TabPanelOptions } from "#toolkit/toolkit";
import "./documents/documents-tab.ts";
import type { Documents } from "./documents/documents-tab.ts";
import "./feed/feed-list.ts";
import "./feed/post-dialog.ts";
import { translateSearchWords } from "#toolkit/core/texts";
import type { ChatterFeedItemDataView } from "./feed/feed-list.ts";
import { FEED_TAB, FeedView } from "./feed/feed-view.ts";
import { logger } from "./logger.ts";

interface TroubleshootTabs extends TabPanelOptions {
  /** Shown beside the tabs. */
  tabBarItems?: Item[];
}

class TroubleshootMain extends KLORTabPanel<TroubleshootTabs> {
  /**
   * The extra items go into the tab bar only after the base class has initialized; without any, an
   * empty list is added.
   */
  override initialize(): void {
    super.initialize();
    this.getTabBar().add(this.__settings.tabBarItems ?? []);
  }
}

/**
 * The `key` of a field's value becomes the record id. `Name` is typed apart because it is read
 * through `storedPart`.
 */
type WorkOrder = Record<string, { fieldvalue?: { key: string; value: string } } | undefined> & { Name?: unknown };

/** Help with the product of a work order: its documents and manuals, and colleagues' posts about it. */
export class TroubleshootHomeView extends FeedView {
  override ready(): void {
    this.#readProduct(this.getOption("KLOR_record") as WorkOrder | undefined);
    const tabs = this.add<TroubleshootMain>({
      xtype: "troubleshoot.troubleshootmainview",
      items: [
        {
          xtype: "troubleshoot.documents",
          itemId: "DocumentsTab",
          title: translateSearchWords("Documents and Files"),
        },
        { itemId: "separator", title: "|" },
        { xtype: "troubleshoot.chatter", itemId: FEED_TAB, title: translateSearchWords("Chatter") },
      ],
      tabBarItems: [
        {
          xtype: "klor.button",
          docked: "right",
          itemId: "newChatterFeedItemButton",
          text: translateSearchWords("New Post"),
          hidden: true,
          handler: () => this.__writePost(),
        },
      ],
    });
    // Position 1 is the separator, which is only a "|" between the two real tabs and must not be
    // chosen. A tab inserted before it would be disabled in its place.
    tabs.getTab(tabs.getAt(1)!)?.disable();
    // `FeedView` shows, hides and disables the button through this field, and skips those steps
    // while it is unset.
    this.newChatterFeedItemButton = tabs.getTabBar().down<Button>("#newChatterFeedItemButton");
    tabs.on("activeitemchange", (_tabs, tab: Component) => this.#onTab(tab.getItemId()!));
    this.getTroubleshootDocuments();
  }

  /**
   * Without an order this throws before any tab exists. An order without a product only returns
   * early: the id and name stay empty, and the view info is not set.
   */
  #readProduct(order?: WorkOrder): void {
    if (!order) {
      const message = "Did you come from elsewhere..? No Work Order Record passed to engine ";
      logger().error(message);
      throw Object.assign(new Error(message), { name: "ProductIdNotFoundException", record: order });
    }
    const product = order[packageName("Product__c")];
    if (!product?.fieldvalue) return;
    this.recordId = product.fieldvalue.key;
    this.recordName = String(unwrapByName(product)); // its documents are found by this name
    logger().info(`Setting Troubleshoot View Info: ${this.recordId}`); // names stay out of the log
    // Both names are data from the order, so they are escaped before they go into the titles. An
    // order without a name gives an empty back text.
    this.setViewInfo({
      windowTitle: `${translateSearchWords("Troubleshooting")} - ${escapeMarkup(this.recordName)}`,
      backText: escapeMarkup(String(storedPart(order.Name) ?? "")),
      subTitle: "",
      hideContextMenu: true,
      menuItems: [],
    });
  }

  protected override get __feedList(): ChatterFeedItemDataView {
    // The list is nested in the conversation tab, so it can be found only after `ready` has added
    // the tabs.
    return this.down<ChatterFeedItemDataView>("troubleshoot.chatterfeeditemdataview")!;
  }

  get chatterTab(): Component | undefined {
    return this.down(`#${FEED_TAB}`);
  }

  #onTab(tab: string): void {
    // The two calls complement each other, as each acts on the opposite condition. For
    // "chatterTab" the first shows the button and the second does nothing; for "DocumentsTab" it
    // is the other way round.
    this.showTroubleShootFeatures(tab);
    this.hideTroubleShootFeatures(tab);
    this.__followFeed();
    // `__followFeed` without an argument only starts the timer, whose first reading comes after
    // 60,000 ms, so the posts are requested here at once.
    if (tab === FEED_TAB) this.getFeedRecords();
    else this.getTroubleshootDocuments();
  }

  override onShow(): void {
    // Resumes what `onHide` stopped, but only if the conversation is the visible tab.
    this.__followFeed();
    logger().info("TroubleshootHomeView View showing");
  }

  override onHide(): void {
    this.#leaveFeed();
    logger().info("TroubleshootHomeView View hiding");
  }

  override destroy(): void {
    // The intervals would otherwise go on calling methods of a destroyed view. Stopping them
    // twice, after `onHide`, does no harm.
    this.#leaveFeed();
    super.destroy();
  }

  #leaveFeed(): void {
    this.stopChatterRefresh();
    this.stopConnectivityCheck();
  }

  refreshView(): void {}

  getTroubleshootDocuments(): void {
    this.down<Documents>("troubleshoot.documents")!.load();
  }
}

const api = "com.tarvonel.client.troubleshootdelivery.ui.largemodern.api";
// `ready` creates the tab panel by this name. The names of the two tabs are registered by the
// modules imported at the top.
define(`${api}.TroubleshootMain`, "troubleshoot.troubleshootmainview", TroubleshootMain);
define(`${api}.TroubleshootHomeView`, "troubleshoot.home", TroubleshootHomeView);
