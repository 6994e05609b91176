/*
 * Lays out the phone console's title bar and fits it to the current navigation state. On each
 * modified state, handleStateModified sets title, subtitle, action menu, navigation menu and way
 * back, in that order, reading the states below from the shared history. The navigation menu
 * itself is drawn by NavigationMenu, which this container also passes to its sync feedback. The
 * container has to be initialized before its first state, as that is when the menu is created.
 */
import { escapeMarkup, isTrue, KLOR } from "#lib/utils";
import { captionText } from "#modules/com.tarvonel.client.dpxconsole/src/impl/console-apps";
import { type ConcreteConsoleApp, ConsoleRoot, type View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { translateWords } from "#toolkit/core/texts";
import type { KLORContextMenuButton, KLORLabel, KLORMenuButton } from "#toolkit/shared/controls";
import { endReadNotice } from "#toolkit/shared/popups/notices";
import { type Button, define, type Item } from "#toolkit/toolkit";
import { MENU_BUTTON, NavigationMenu } from "./navigation-menu.ts";
import { PhoneSyncFeedback } from "./sync-feedback.ts";

/**
 * The code finds these widgets by itemId, as in "#titleLabel", so an id changed here has to change
 * there too.
 */
const REGIONS: Item[] = [
  {
    xtype: "klor.verticalpanel",
    itemId: "titleBarWrapper",
    docked: "top",
    halign: "full",
    cls: "dpx-console-head",
    items: [
      {
        xtype: "klor.horizontalpanel",
        itemId: "titleBar",
        valign: "center",
        cls: "dpx-console-titlebar",
        items: [
          MENU_BUTTON,
          { xtype: "klor.backbutton", itemId: "backButton", hidden: true }, // the menu has one, and phones a key
          { xtype: "klor.horizontalpanel", itemId: "leftCustomHeader", hidden: true },
          { xtype: "klor.button", itemId: "titleLabel", cls: "dpx-console-titlelabel" },
          { xtype: "klor.horizontalpanel", itemId: "rightCustomHeader", hidden: true },
          { xtype: "klor.contextmenubutton", itemId: "menuButton" },
        ],
      },
      { xtype: "klor.label", itemId: "subTitle", cls: "dpx-console-subtitle", hidden: true },
      {
        xtype: "klor.progressbar",
        itemId: "syncMenuProgress",
        containerCls: "dpx-console-small-progressbar",
        barCls: "dpx-console-small-progressbar",
      },
    ],
  },
];

/**
 * The one screen of the phone console: a title above the open view, and the menus of the application and of the view in the
 * corners below it.
 */
export class DPXConsoleRootContainer extends ConsoleRoot {
  protected static override readonly regions = REGIONS;

  protected __isBackShowing = false;
  /** Whether the title is markup. */
  overrideHtmlEncode = false;
  #menu!: NavigationMenu;

  override initialize(): void {
    const button = this.down<KLORMenuButton>("#navMenu")!;
    // Made before super.initialize(), because __createFeedback and __offerApp use the menu and the
    // base class may call them from there.
    this.#menu = new NavigationMenu(
      button,
      (app) => this.launchConsoleApp(app),
      () => this.back(),
    );
    super.initialize();
    this.down<Button>("#backButton")!.setHandler(() => this.back());
    this.console.bind("APPLICATION.BACK", () => this.back(), this);
  }

  protected __createFeedback(): PhoneSyncFeedback {
    return new PhoneSyncFeedback(this, this.#menu);
  }

  /** Closes a read notice as soon as a new screen opens: it covers the title, and "Saved" would seem to refer to that screen. */
  override handleStateChange(...change: Parameters<ConsoleRoot["handleStateChange"]>): void {
    const isNew = change[3];
    if (isNew) endReadNotice(0);
    super.handleStateChange(...change);
  }

  handleStateModified(state: NavigationState, app?: ConcreteConsoleApp, view?: View): void {
    // Has to be set before setTitle, which reads it to decide whether to escape.
    this.overrideHtmlEncode = state.overrideHtmlEncode === true;
    const caption = captionText(app?.getAppConfig()["button-text"]);
    this.setTitle(state.windowTitle || caption, state.windowTitleTap);
    this.setSubTitle(state.subTitle ?? "");
    // The label's text was set as markup above, so only the subtitle still needs escaping.
    this.__nameScreen(`${this.down<Button>("#titleLabel")!.getText()} ${escapeMarkup(state.subTitle ?? "")}`);
    this.#showActions(state, view);
    this.down("#titleBarWrapper")!.setHidden(state.hideMenuBar === true);
    this.#menu.setHidden(state.disableNavMenu === true);
    // Index 0 is the bottom of the history, so the marked app stays the same while screens open
    // above it.
    this.#menu.showWhere(this.__states.getState(0)?.app);
    this.#showWayBack(state);
  }

  #showActions({ disableActionMenu, hideContextMenu }: NavigationState, view?: View): void {
    const button = this.down<KLORContextMenuButton>("#menuButton")!;
    button.setText(translateWords("Actions")); // the technician's language comes with the first sync
    // disableActionMenu only empties the menu, while hideContextMenu hides the button; a view
    // without items gives an empty list.
    button.setMenuItems((disableActionMenu !== true && view?.getMenuItems()) || []);
    button.setHidden(hideContextMenu === true);
  }

  #showWayBack({ disableNavMenu }: NavigationState): void {
    const prior = this.__states.getPriorState();
    // Stays false when only the prior state's backText forbids going back: such a screen hides the
    // back entry, yet does not count as the place to leave the console.
    this.__isAtExit = !prior || disableNavMenu === true;
    if (!prior || prior.backText === false) {
      this.hideBackButton();
      return;
    }
    const back = translateWords("Back");
    // A prior backText of "Orders" gives "Back: Orders" in English; an empty or absent one gives
    // just "Back".
    this.setBackText(prior.backText ? `${back}: ${prior.backText}` : back); // the menu may also lead to a screen of that name
    this.showBackButton();
  }

  /** Without `onTap`, the previous title's tap handler is removed, unless `isTapKept` is set. */
  setTitle(title: string, onTap?: () => void, isTapKept = false): void {
    const label = this.down<Button>("#titleLabel")!;
    label.setText((this.overrideHtmlEncode ? title : escapeMarkup(title ?? "")) || "---");
    // Leaves both the handler and its icon as they were, so a title can change while its tap goes
    // on working.
    if (!onTap && isTapKept) return;
    label.setHandler(onTap);
    label.setIconCls(onTap ? "dpx-console-titlelabel-tap-icon" : "");
    label.setIconAlign("right");
  }

  setSubTitle(text: string): void {
    const label = this.down<KLORLabel>("#subTitle")!;
    label.setHtml(escapeMarkup(text));
    label.setHidden(!text);
  }

  setBackText(text: string): void {
    this.#menu.setBackText(text);
  }

  showBackButton(): void {
    this.__isBackShowing = true;
    // Going back counts as offered whatever the parameter says; it decides only about the menu's
    // entry.
    this.#menu.showBack(isTrue(KLOR.getClient().getApplicationParameter("klor-dpx-software-back")));
  }

  hideBackButton(): void {
    this.__isBackShowing = false;
    this.#menu.showBack(false);
  }

  protected __offerApp(...app: Parameters<NavigationMenu["addApp"]>): void {
    this.#menu.addApp(...app);
  }
}

define(
  "com.tarvonel.client.dpxconsole.ui.phone.api.DPXConsoleRootContainer",
  "dpxconsolecontainer",
  DPXConsoleRootContainer,
);
