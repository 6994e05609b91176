/*
 * Lays out the console's docked bars and turns each navigation state into titles, a back button, a
 * pressed launch button and visible or hidden bars. A state reaches handleStateModified, which
 * first lets TitleBar rebuild the bar and then writes the texts through the setters; those setters
 * also serve callers outside a state change. Components are looked up by item id in the regions,
 * so initialize has to run before anything else is used. From then on the screen also answers
 * KLOR.Msg.toast, except while a dialog is open.
 */
import { KLOR } from "#lib/utils";
import { captionText } from "#modules/com.tarvonel.client.dpxconsole/src/impl/console-apps";
import {
  type ConcreteConsoleApp,
  ConsoleRoot,
  type OfferedApp,
  type View,
} from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { KLORButtonSet } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORHeaderBar } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translateWords } from "#toolkit/core/texts";
import type { ToastOptions } from "#toolkit/shared/popups/messages";
import { replaceNotice } from "#toolkit/shared/popups/notices";
import { type Component, define, type Item, joinTabStops, SIDEWAYS, stopTabAt } from "#toolkit/toolkit";
import { TabletSyncFeedback } from "./sync-feedback.ts";
import { TitleBar } from "./title-bar.ts";

/** A launch button, with the app that it opens. */
export type LaunchButton = Component & {
  /**
   * Comes from the offered app, whose fields __offerApp spreads into the button. Highlighting and
   * repeated offers find the button by it.
   */
  consoleAppId: string;
  /**
   * Where this is set, TabletSyncFeedback writes its total on the button, or an empty text when
   * the total is 0.
   */
  showConflictBadge: boolean;
  setBadgeText(text: string): void;
};

const BAR = { xtype: "klor.horizontalpanel", halign: "center", width: "100%" };
/**
 * Also replaces a duration of 0, because the fallback in #toast is `||`.
 */
const TOAST = 5000;

/**
 * The item ids navMenu, titleBar and toastLabel are looked up by the class below, so a rename has
 * to happen in both places. The button set, the progress bar and the label start hidden; #makeRoom
 * shows the button set with the first state that doesn't disable it.
 */
const REGIONS: Item[] = [
  {
    ...BAR,
    docked: "bottom",
    cls: "dpx-console-navbar-panel",
    items: {
      xtype: "klor.buttonset",
      itemId: "navMenu",
      cls: "dpx-console-navbar-buttonset",
      layout: { type: "hbox", pack: "center" },
      hidden: true,
    },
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
 * The one screen of the tablet console: title bar, sync progress and notices above the open view, launch buttons below it. It
 * draws what the current state says, and decides what the device's back key does.
 */
export class DPXConsoleRootContainer extends ConsoleRoot {
  protected static override readonly regions = REGIONS;

  /**
   * The widget itself, while the private field of the same name is the TitleBar that fills it.
   * Both are assigned in initialize and are undefined before.
   */
  titleBar!: KLORHeaderBar;
  #titleBar!: TitleBar;
  /** The bars that the open view has no room for. */
  #unwanted: Component[] = [];

  override initialize(): void {
    super.initialize();
    this.titleBar = this.down<KLORHeaderBar>("#titleBar")!;
    this.#titleBar = new TitleBar(this.titleBar, () => this.back());
    // Kept before the replacement below, so that a toast over an open dialog goes to the earlier
    // function and doesn't call itself.
    const toastOverDialog = KLOR.Msg.toast;
    // Replaced for the whole page: callers that know nothing of this screen, such as
    // TabletSyncFeedback, come through here too.
    KLOR.Msg.toast = (options) => {
      // menus don't count: the tap that leads to a notice closes them
      const isOverDialog = document.querySelector("dialog[open]:not([data-side])") !== null;
      return isOverDialog ? toastOverDialog(options) : this.#toast(options);
    };
    // Lets screen readers announce a new text without moving the focus to it.
    this.#notice.element.role = "status";
    joinTabStops(this.__navMenu.element, this.__lifetime, SIDEWAYS);
  }

  protected __createFeedback(): TabletSyncFeedback {
    return new TabletSyncFeedback(this);
  }

  get __navMenu(): KLORButtonSet {
    return this.down<KLORButtonSet>("#navMenu")!;
  }

  get __launchButtons(): LaunchButton[] {
    return this.__navMenu.getInnerItems() as LaunchButton[];
  }

  override handleStateChange(...change: Parameters<ConsoleRoot["handleStateChange"]>): void {
    this.element.scrollIntoView(); // in a low window, the bars scroll with the view
    super.handleStateChange(...change);
  }

  handleStateModified(state: NavigationState, app?: ConcreteConsoleApp, view?: View): void {
    // Missing for the first state, which therefore gets no standard back button and counts as an
    // exit.
    const prior = this.__states.getPriorState();
    // until the view has set a title, the text of its launch button is shown
    const windowTitle = state.windowTitle || captionText(app?.getAppConfig()["button-text"]);
    // Has to come first: it empties the stored title, or drops it if the state has a center item.
    // In the second case setTitle and setSubTitle below do nothing, and the state's own content
    // stays.
    this.#titleBar.show(state, view);
    this.setTitle(windowTitle ?? "", state.windowTitleTap);
    this.setSubTitle(state.subTitle ?? "");
    this.__nameScreen(`${windowTitle ?? ""} ${state.subTitle ?? ""}`);
    if (!state.leftItem) {
      // The label is taken from the state that the button leads to, not from the one being shown.
      // An empty or null backText becomes the translated "Back", whereas false hides the button in
      // the next line.
      this.setBackText(prior?.backText || translateWords("Back"));
      if (prior && prior.backText !== false && !state.hideBackButton) this.showBackButton();
      else this.hideBackButton();
      // Hiding the back button doesn't make a state an exit: with a prior state and hideBackButton
      // set, this stays false unless disableNavMenu is true.
      this.__isAtExit = !prior || state.disableNavMenu === true;
    }
    if (app) this.hightlightConsoleApp(app);
    this.#makeRoom(state);
  }

  /**
   * Hides bars only after the view has changed: otherwise the old view would grow for a moment, and lose its scroll position.
   */
  #makeRoom({ hideMenuBar, disableNavMenu }: NavigationState): void {
    // The title bar's wrapper is taken, so that its whole docked region goes; of the menu, only
    // the button set is hidden.
    const [title, menu] = [this.titleBar.parent!, this.__navMenu];
    this.#unwanted = [...(hideMenuBar === true ? [title] : []), ...(disableNavMenu === true ? [menu] : [])];
    for (const bar of [title, menu]) if (!this.#unwanted.includes(bar)) bar.show();
    // Reads #unwanted when it fires, not when it is set. If one state disables the menu and the
    // next one allows it before the timer runs, the first timer finds the newer list and leaves
    // the menu visible.
    setTimeout(() => {
      for (const bar of this.#unwanted) bar.hide();
    });
  }

  /** Without `onTap`, the previous title's tap handler is removed, unless `isTapKept` is set. */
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
    this.#titleBar.__showBack(true);
  }

  hideBackButton(): void {
    this.#titleBar.__showBack(false);
  }

  /** Returns the cards that have an item id, by that id. */
  addCards(cards: Item[]): Record<string, Component> {
    // Every card is added, even one without an item id, which is only missing from the result. If
    // two cards share an id, the later one is returned for it.
    const added = cards.map((card) => this.add(card));
    return Object.fromEntries(added.flatMap((card) => (card.getItemId() ? [[card.getItemId()!, card]] : [])));
  }

  protected get __isBackShowing(): boolean {
    return this.#titleBar.isBackShowing;
  }

  protected __offerApp(app: OfferedApp, iconClass: string, buttonText: string): void {
    const { consoleAppId } = app;
    const text = `<span class="klor-menu-icon ${iconClass}"></span><span class="klor-menu-icon-label">${buttonText}</span>`;
    // Apps are offered again once the display texts have been loaded. A known button then only
    // gets its new text, so its place and pressed state don't depend on adding it anew.
    const known = this.__launchButtons.find((button) => button.consoleAppId === consoleAppId);
    if (known) known.setHtml(text);
    else {
      this.__navMenu.add({
        ...app,
        text,
        flex: 1,
        tapOverflowTop: 0,
        handler: () => this.launchConsoleApp(consoleAppId),
      });
    }
  }

  hightlightConsoleApp(app: ConcreteConsoleApp): void {
    // An app without a launch button finds nothing here, and the button pressed before stays
    // pressed.
    const button = this.__launchButtons.find(({ consoleAppId }) => consoleAppId === app.getAppTypeId());
    if (!button) return;
    this.__navMenu.setPressedButtons([button]);
    stopTabAt(this.__navMenu.element, button.element);
  }

  get #notice(): Component {
    return this.down("#toastLabel")!;
  }

  /**
   * One label serves all notices, so a second toast overwrites the text of the first. It is hidden
   * by the timer, or earlier through the callback handed to replaceNotice.
   */
  #toast({ text = "", duration }: ToastOptions): () => void {
    this.#notice.setHtml(text);
    KLOR.timer.job(`${this.getId()}.showToast`, duration || TOAST, () => this.#notice.hide());
    this.#notice.show();
    return replaceNotice(this.#notice.element, () => this.#notice.hide());
  }
}

define(
  "com.tarvonel.client.dpxconsole.ui.largemodern.api.DPXConsoleRootContainer",
  "dpxconsolecontainer",
  DPXConsoleRootContainer,
);
