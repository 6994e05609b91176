import { KLOR } from "#lib/utils";
import type { Synchronizer } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { captionText, type LaunchableApp } from "#modules/com.tarvonel.client.dpxconsole/src/impl/console-apps";
import { type NavigationState, translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { SyncService } from "#modules/com.tarvonel.client.sync/src/syncservice/sync-service";
import type { KLORButtonSet } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import {
  type CardPanelOptions,
  KLORCardPanel,
  type KLORHeaderBar,
} from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { endOfNotice, type ToastOptions } from "#modules/com.tarvonel.client.ui.components.modern/src/popups/messages";
import type { TransientState } from "#modules/com.tarvonel.client.ui.components.modern/src/transient-state";
import { type Component, define, type Item, viewport } from "#toolkit/toolkit";
import type { ConcreteConsoleApp } from "../console/concrete-console-app.ts";
import type { RestoreData, View } from "../console/view.ts";
import type { Application } from "../impl/application.ts";
import { syncManager } from "../sync-manager.ts";
import { SyncFeedback } from "./sync-feedback.ts";
import { TitleBar } from "./title-bar.ts";

export interface RootOptions extends CardPanelOptions {
  console: Application;
  renderTo?: string;
}

/** A launch button, with the app that it opens. */
export type LaunchButton = Component & {
  consoleAppId: string;
  showConflictBadge: boolean;
  setBadgeText(text: string): void;
};

const BAR = { xtype: "klor.horizontalpanel", halign: "center", width: "100%" };
const TOAST = 5000;

const REGIONS: Item[] = [
  {
    ...BAR,
    docked: "bottom",
    cls: "dpx-console-navbar-panel",
    items: { xtype: "klor.buttonset", itemId: "navMenu", cls: "dpx-console-navbar-buttonset", hidden: true },
  },
  {
    xtype: "klor.verticalpanel",
    itemId: "titleBarWrapper",
    docked: "top",
    halign: "full",
    items: { xtype: "klor.headerbar", itemId: "titleBar", cls: "dpx-console-titlebar", width: "100%" },
  },
  {
    ...BAR,
    itemId: "progressBarWrapper",
    docked: "top",
    cls: "dpx-console-progressbar-wrapper",
    items: {
      xtype: "klor.progressbar",
      id: "syncMenuProgress",
      itemId: "syncMenuProgress",
      width: "100%",
      hidden: true,
      containerCls: "dpx-console-small-progressbar",
      barCls: "dpx-console-small-progressbar",
    },
  },
  {
    ...BAR,
    itemId: "toastWrapper",
    docked: "top",
    cls: "dpx-console-toast-wrapper",
    items: { xtype: "klor.label", itemId: "toastLabel", cls: "dpx-console-toast-label", hidden: true },
  },
];

/**
 * The one screen of the tablet console: title bar, sync progress and notices above the view that is open, launch buttons
 * below it. It draws what the current state says, and decides what the device's back key does.
 */
export class DPXConsoleRootContainer extends KLORCardPanel<RootOptions> {
  static override readonly options: CardPanelOptions & Record<string, unknown> = { itemId: "consoleMain" };

  readonly console!: Application;
  /** Off, the back key is ignored once. */
  enableHardwareBack = true;
  readonly #states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
  readonly #popups = KLOR.getClient().getServiceInstance("com.tarvonel.client.transientstatemanager")!;
  titleBar!: KLORHeaderBar;
  #titleBar!: TitleBar;
  #feedback!: SyncFeedback;
  /** Whether the back key offers to leave the application. */
  #isAtExit = true;

  protected override prepare(settings: RootOptions): RootOptions {
    const { renderTo: _, ...others } = settings;
    return super.prepare({ ...others, items: REGIONS });
  }

  protected override initialize(): void {
    super.initialize();
    viewport().add(this as unknown as Component);
    this.titleBar = this.down<KLORHeaderBar>("#titleBar")!;
    this.#titleBar = new TitleBar(this.titleBar, () => this.back());
    const toastOverDialog = KLOR.Msg.toast;
    KLOR.Msg.toast = (options) => {
      // menus close with the tap that leads to a notice
      const isOverDialog = document.querySelector("dialog[open]:not([data-side])") !== null;
      if (isOverDialog) this.#notice.hide(); // the last one has the last word
      return isOverDialog ? toastOverDialog(options) : this.#toast(options);
    };
    const { element } = this.#notice;
    element.role = "status";
    element.addEventListener("click", () => this.#notice.hide(), { signal: this.lifetime });
    this.#feedback = new SyncFeedback(this);
    this.#feedback.bind();
    document.hardwareBackHandler = () => this.hardwareBack();
    document.addEventListener("backbutton", document.hardwareBackHandler, { signal: this.lifetime });
    viewport().on("transientState", this.handleTransientState, this);
  }

  get navMenu(): KLORButtonSet {
    return this.down<KLORButtonSet>("#navMenu")!;
  }

  get launchButtons(): LaunchButton[] {
    return this.navMenu.getInnerItems() as LaunchButton[];
  }

  handleStateChange(
    state: NavigationState,
    app: ConcreteConsoleApp,
    view?: View,
    isNew = false,
    restored?: RestoreData,
  ): void {
    const { activeElement } = document;
    if (this.titleBar.element.contains(activeElement)) (activeElement as HTMLElement).blur(); // its buttons change
    this.#attempt(() => view?.activate());
    // the cards change once this call is over, and a view is told that it is shown before it gets what was left for it
    setTimeout(() => {
      if (!view || view.isDestroyed) return;
      if (!isNew) this.#attempt(() => view.restore(restored));
      view.takeKeyboard();
    });
    this.handleStateModified(state, app, view);
  }

  #attempt(change: () => void): void {
    try {
      change();
    } catch (error) {
      KLOR.getLoggingService().getLogger("DPXCONSOLE-ROOT").error(`Error activating view: ${error}`);
    }
  }

  handleStateModified(state: NavigationState, app?: ConcreteConsoleApp, view?: View): void {
    const prior = this.#states.getPriorState();
    // a view names itself once it is there; until then its launch button does
    const windowTitle = state.windowTitle || captionText(app?.getAppConfig()["button-text"]);
    this.#titleBar.show({ ...state, windowTitle }, prior, view);
    if (!state.leftItem) this.#isAtExit = !prior || state.disableNavMenu === true;
    if (app) this.hightlightConsoleApp(app);
    this.navMenu.setHidden(state.disableNavMenu === true);
  }

  /** A title without a tap handler loses the one before, unless it is to be kept. */
  setTitle(title: string, onTap?: () => void, isTapKept = false): void {
    this.#titleBar.setTitle(title, onTap, isTapKept);
  }

  setSubTitle(text: string): void {
    this.#titleBar.setSubTitle(text);
  }

  setBackText(text: string): void {
    this.#titleBar.setBackText(text);
  }

  showBackButton(): void {
    this.#titleBar.showBack(true);
  }

  hideBackButton(): void {
    this.#titleBar.showBack(false);
  }

  /** Answers the cards that have an item id under it. */
  addCards(cards: Item[]): Record<string, Component> {
    const added = cards.map((card) => this.add(card));
    return Object.fromEntries(added.flatMap((card) => (card.getItemId() ? [[card.getItemId()!, card]] : [])));
  }

  getSyncManager(): SyncService {
    return syncManager();
  }

  getSyncImpl(): Synchronizer | undefined {
    return this.console.__getSyncImpl();
  }

  updateLocaleInfo(): Promise<void> {
    return this.console.updateLocaleInfo();
  }

  /** What leads back to the state below; screens with a left side of their own show it there. */
  _getPriorStateBackText(): NavigationState["backText"] {
    return this.#states.getPriorState()?.backText;
  }

  back(): void {
    if (this.#titleBar.isBackShowing) this.#states.back();
  }

  hideLoading(): void {
    this.console.hideSpinner(this);
  }

  /** Adds a button that opens a console app, or gives it another text. */
  addConsoleNavLaunchButton({ key, iconClass, buttonText, showConflictBadge, conflictBadgeCls }: LaunchableApp): void {
    const text = `<span class="klor-menu-icon ${iconClass}"></span><span class="klor-menu-icon-label">${buttonText}</span>`;
    const known = this.launchButtons.find((button) => button.consoleAppId === key);
    if (known) known.setHtml(text);
    else {
      this.navMenu.add({
        text,
        flex: 1,
        consoleAppId: key,
        showConflictBadge,
        cls: conflictBadgeCls,
        tapOverflowTop: 0,
        handler: () => this.launchConsoleApp(key),
      });
    }
  }

  hightlightConsoleApp(app: ConcreteConsoleApp): void {
    const button = this.launchButtons.find(({ consoleAppId }) => consoleAppId === app.getAppTypeId());
    if (button) this.navMenu.setPressedButtons([button]);
  }

  /** Begins a new history with an app. */
  launchConsoleApp(app: string): void {
    const state: NavigationState = { app, options: {} };
    if (this.console.isRepeated(state)) return;
    this.#states.reset();
    this.#states.pushState(state);
  }

  get #notice(): Component {
    return this.down("#toastLabel")!;
  }

  #toast({ text = "", duration }: ToastOptions): () => void {
    this.#notice.setHtml(text);
    KLOR.timer.job(`${this.getId()}.showToast`, duration || TOAST, () => this.#notice.hide());
    this.#notice.show();
    return endOfNotice(() => this.#notice.hide());
  }

  enableProgressBar(): void {
    this.#feedback.isFollowing = true;
  }

  disableProgressBar(): void {
    this.#feedback.isFollowing = false;
  }

  showConflicts(): void {
    void this.#feedback.showConflicts();
  }

  handleTransientState(entry?: TransientState): void {
    if (entry?.type === "open") this.#popups.pushState(entry);
    if (entry?.type === "close") this.#popups.pullState(entry);
  }

  /** One press of the device's back key: the newest popup goes, or the view uses it, or one goes back, or leaves. */
  hardwareBack(): void {
    if (!this.enableHardwareBack) {
      this.enableHardwareBack = true;
      return;
    }
    if (this.#popups.nextState() || this.console.getCurrentView()?.handleHardwareBack()) return;
    if (this.#states.getIndex() > 0 && !this.#isAtExit) this.back();
    else if (this.#isAtExit) void this.showExitDialog();
  }

  async showExitDialog(): Promise<void> {
    const ui = "klor-button-square";
    const answer = await KLOR.Msg.alert({
      title: translate("IPAD006_TAG157", "Exit Application"),
      text: translate("IPAD006_TAG222", "Would you like to exit the application?"),
      buttons: [
        { text: translate("IPAD006_TAG224", "Yes"), itemId: "CONTINUE", ui },
        { text: translate("IPAD006_TAG166", "No"), itemId: "CANCEL", ui, cls: "x-main-button" },
      ],
    });
    if (answer === "CONTINUE") void Facade.createExitRequest().execute();
  }

  override destroy(): void {
    viewport().un("transientState", this.handleTransientState, this);
    super.destroy();
  }
}

define(
  "com.tarvonel.client.dpxconsole.ui.largemodern.api.DPXConsoleRootContainer",
  "dpxconsolecontainer",
  DPXConsoleRootContainer,
);
