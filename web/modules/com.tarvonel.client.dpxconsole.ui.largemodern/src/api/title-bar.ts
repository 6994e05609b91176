import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { type NavigationState, translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { KLORContextMenuButton } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORHeaderBar } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import type { Item, ItemSettings } from "#toolkit/toolkit";

type Items = Item | Item[];
type Center = Pick<NavigationState, "windowTitle" | "windowTitleTap" | "subTitle">;

/** Draws the title bar of a state: the way back, what is shown, and what can be done. */
export class TitleBar {
  /** Whether the state can be left by the back button. */
  isBackShowing = false;
  #center: Center = {};

  constructor(
    private readonly bar: KLORHeaderBar,
    private readonly goBack: () => void,
  ) {}

  /** `prior` is the state that the back button leads to. */
  show(state: NavigationState, prior: NavigationState | undefined, view?: View): void {
    this.bar.parent!.setHidden(state.hideMenuBar === true);
    if (state.leftItem) this.bar.setLeftItem(state.leftItem as Items);
    else this.#showLeft(state, prior);
    if (state.centerItem) this.bar.setCenterItem(state.centerItem as Items);
    else this.#showCenter(state);
    if (state.rightItem) this.bar.setRightItem(state.rightItem as Items);
    else this.#showRight(state, view);
  }

  #showLeft({ hideBackButton, leftHeader }: NavigationState, prior?: NavigationState): void {
    this.isBackShowing = prior !== undefined && prior.backText !== false && !hideBackButton;
    this.bar.setLeftItem([
      {
        xtype: "klor.button",
        itemId: "backButton",
        iconCls: "icon-chevron-left klor-back-button",
        text: prior?.backText || translate("TODO", "Back"),
        hidden: !this.isBackShowing,
        handler: this.goBack,
      },
      header("leftCustomHeader", leftHeader),
    ]);
  }

  #showCenter({ windowTitle, windowTitleTap, subTitle }: Center): void {
    this.#center = { windowTitle, windowTitleTap, subTitle };
    this.bar.setCenterItem([
      {
        xtype: windowTitleTap ? "klor.button" : "klor.label",
        itemId: "titleLabel",
        text: windowTitle || "---",
        cls: "dpx-console-titlelabel",
        ...(windowTitleTap && {
          iconCls: "dpx-console-titlelabel-tap-icon",
          iconAlign: "right",
          handler: windowTitleTap,
        }),
      },
      { xtype: "klor.label", itemId: "subTitle", cls: "dpx-console-subtitle", text: subTitle, hidden: !subTitle },
    ]);
  }

  #showRight({ rightHeader, disableActionMenu, hideContextMenu }: NavigationState, view?: View): void {
    const menuItems: ItemSettings[] = (disableActionMenu !== true && view?.getMenuItems()) || [];
    this.bar.setRightItem([
      header("rightCustomHeader", rightHeader),
      { xtype: "klor.contextmenubutton", itemId: "menuButton", text: translate("TODO", "Actions") },
    ]);
    const button = this.bar.down<KLORContextMenuButton>("#menuButton")!;
    button.setMenuItems(menuItems);
    button.setHidden(hideContextMenu === true);
  }

  setTitle(windowTitle: string, onTap?: () => void, isTapKept = false): void {
    this.#changeCenter({ windowTitle, windowTitleTap: isTapKept ? (onTap ?? this.#center.windowTitleTap) : onTap });
  }

  setSubTitle(subTitle: string): void {
    this.#changeCenter({ subTitle });
  }

  /** Where the screen has put something else in the middle, that stays. */
  #changeCenter(changes: Center): void {
    if (this.bar.down("#titleLabel")) this.#showCenter({ ...this.#center, ...changes });
  }

  setBackText(text: string): void {
    this.bar.down("#backButton")?.setHtml(text);
  }

  showBack(isShowing: boolean): void {
    this.isBackShowing = isShowing;
    this.bar.down("#backButton")?.setHidden(!isShowing);
  }
}

function header(itemId: string, items: unknown): Item {
  return { xtype: "klor.horizontalpanel", itemId, valign: "center", hidden: !items, items: (items ?? []) as Items };
}
