/*
 * Builds the main screen from a toolbar and the content area, and passes calls from the root on to
 * the tree. Only a stand-alone explorer also gets a title with a menu, whose entries call the root
 * and whose data sync entry follows the sync's status. Messages from the client may set the
 * account in the metamodel.
 */
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { explorerSync, type SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { hasKeyboard } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type Defaults, define, Panel } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { ContentArea } from "../contentarea/content-area.ts";
import { ToolBarItems } from "../ibToolBar/tool-bar-items.ts";
import type { HomeFocus, Root } from "../root/root.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { Title } from "./title.ts";

interface HomeOptions extends ScreenOptions {
  root: Root;
}

/** The explorer's main screen: tree and record, and above them search and actions. */
export class Home extends Panel<HomeOptions> {
  static override readonly options: Defaults<Home> = { ...Panel.options, cls: "explorer-home" };

  readonly meta!: Metamodel;
  readonly root!: Root;
  readonly #contentArea = ContentArea.create({ meta: this.__settings.meta });
  /**
   * The content area's own tree, offered here so that others can reach it through the home screen,
   * as the conflict window does to wait until work ends.
   */
  readonly tree = this.#contentArea.tree;
  /** Missing inside the application, whose window has its own bar there. */
  #title?: Title;

  override initialize(): void {
    super.initialize();
    this.add([ToolBarItems.create({ meta: this.meta, contentarea: this.#contentArea }), this.#contentArea]);
    if (!application().isAppEmbedded()) this.#addTitle();
    // Runs at each return to this screen, not just the first time. Without a keyboard, the focus
    // is left where it is.
    this.on("show", () => hasKeyboard() && this.tree.takeKeyboard());
    KLOR.getClient().bind<Event<{ accountId?: string } | string>, Home>(
      "ACCOUNT_ID_MESSAGE",
      this.#followAccount,
      this,
    );
  }

  #addTitle(): void {
    const { root } = this;
    this.#title = Title.create({
      docked: "top",
      entries: [
        { text: translate("GRLENS001_TAG027"), handler: () => root.handleFindAndGet() },
        { text: translate("GRLENS001_TAG048"), handler: () => root.handleConfigSync() },
        { text: translate("GRLENS001_TAG049"), itemId: "syncData", handler: () => root.handleIncrementalSync() },
        { text: translate("GRLENS001_TAG099"), handler: () => root.showSyncConflicts() },
        { text: translate("GRLENS001_TAG095"), handler: () => root.handlePurgeSync() },
        { text: translate("GRLENS001_TAG051"), handler: () => root.handleResetApplication() },
      ],
    });
    this.add(this.#title);
    // Bound only after the title exists, so the handler can rely on it. Inside the application
    // nothing is bound.
    explorerSync().bind<Event<SyncStatus>, Home>("SYNC.STATUS", this.#followSync, this);
  }

  /** Hides the data sync in the menu while a sync is running. */
  #followSync({ data }: Event<SyncStatus>): void {
    // "start" disables the entry, while "complete" and "canceled" enable it again. Any other type,
    // such as a progress report, must not touch it, or the entry could be enabled in the middle of
    // a sync.
    const isStart = data?.type === "start";
    if (isStart || data?.type === "complete" || data?.type === "canceled") {
      this.#title!.__entry("syncData").setDisabled(isStart);
    }
  }

  #followAccount({ data }: Event<{ accountId?: string } | string>): void {
    // The data may be a text or an object, and toObject brings both into one form. If nothing
    // comes out, the empty object leaves accountId undefined, and the current account stays.
    const { accountId } = KLOR.toObject<{ accountId?: string } | undefined>(data) ?? {};
    if (accountId) this.meta.accountId = accountId;
  }

  handleFocus(focus?: HomeFocus): void {
    this.tree.refreshContent(focus);
  }

  selectTreeNode(recordId: string): Promise<boolean> {
    return this.tree.selectTreeNode(recordId);
  }

  /** Undefined inside the application. */
  getMenu(): ReturnType<Title["getMenu"]> | undefined {
    return this.#title?.getMenu();
  }

  showLoading(isLoading: boolean): void {
    // Does nothing inside the application, where there is no title.
    this.#title?.showLoading(isLoading);
  }
}

define("com.tarvonel.client.asterwell.home.Home", "asterwell.home", Home);
