import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { KLORContextMenuButton } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORHeaderBar } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translateWords } from "#toolkit/core/texts";
import type { Button, Item, ItemSettings, Label } from "#toolkit/toolkit";

type Items = Item | Item[];
/** A title, with what a tap on it does, and the smaller text below it. */
type Title = Pick<NavigationState, "windowTitle" | "windowTitleTap" | "subTitle">;

/** Marks a side of the bar that shows its standard buttons. */
const USUAL = "usual";

/**
 * The title bar: back button, title and menu, or what a state has in their place. The root writes the texts. While the view
 * stays the same, unchanged buttons are not replaced: a finger or the keyboard focus may be on one when the view is updated
 * after a sync.
 */
export class TitleBar {
  /** Whether the state can be left by the back button. */
  isBackShowing = false;
  /** Undefined if the screen has put content of its own in the middle. */
  #title?: Title = {};
  #view?: View;
  #sides: { left?: unknown; right?: unknown } = {};

  constructor(
    private readonly bar: KLORHeaderBar,
    private readonly goBack: () => void,
  ) {}

  show(state: NavigationState, view?: View): void {
    if (view !== this.#view) this.#sides = {};
    this.#view = view;
    if (!state.leftItem) this.#showLeft(state);
    else if (this.#isNew("left", state.leftItem)) this.bar.setLeftItem(state.leftItem as Items);
    if (state.centerItem) this.bar.setCenterItem(state.centerItem as Items);
    this.#title = state.centerItem ? undefined : {};
    if (!state.rightItem) this.#showRight(state, view);
    else if (this.#isNew("right", state.rightItem)) this.bar.setRightItem(state.rightItem as Items);
  }

  #isNew(side: "left" | "right", content: unknown): boolean {
    const isNew = this.#sides[side] !== content;
    this.#sides[side] = content;
    return isNew;
  }

  #showLeft({ leftHeader }: NavigationState): void {
    if (!this.#isNew("left", leftHeader ?? USUAL)) return;
    this.bar.setLeftItem([
      {
        xtype: "klor.button",
        itemId: "backButton",
        iconCls: "icon-chevron-left klor-back-button",
        handler: this.goBack,
      },
      header("leftCustomHeader", leftHeader),
    ]);
  }

  #showTitle({ windowTitle, windowTitleTap, subTitle }: Title): void {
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
    if (this.#isNew("right", rightHeader ?? USUAL)) {
      this.bar.setRightItem([
        header("rightCustomHeader", rightHeader),
        { xtype: "klor.contextmenubutton", itemId: "menuButton" },
      ]);
    }
    const button = this.bar.down<KLORContextMenuButton>("#menuButton")!;
    button.setText(translateWords("Actions")); // the technician's language comes with the first sync
    button.setMenuItems(menuItems);
    button.setHidden(hideContextMenu === true);
  }

  setTitle(windowTitle: string, onTap?: () => void, isTapKept = false): void {
    if (!this.#title) return;
    const windowTitleTap = isTapKept ? (onTap ?? this.#title.windowTitleTap) : onTap;
    this.#title = { ...this.#title, windowTitle, windowTitleTap };
    this.#showTitle(this.#title);
  }

  setSubTitle(subTitle: string): void {
    if (!this.#title) return;
    this.#title.subTitle = subTitle;
    const label = this.bar.down<Label>("#subTitle");
    label?.setText(subTitle);
    label?.setHidden(!subTitle);
  }

  setBackText(text: string): void {
    this.bar.down<Button>("#backButton")?.setText(text);
  }

  __showBack(isShowing: boolean): void {
    this.isBackShowing = isShowing;
    this.bar.down("#backButton")?.setHidden(!isShowing);
  }
}

function header(itemId: string, items: unknown): Item {
  return { xtype: "klor.horizontalpanel", itemId, valign: "center", hidden: !items, items: (items ?? []) as Items };
}
