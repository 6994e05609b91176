import { KLOR } from "#lib/utils";
import type { Component, Defaults, Item, ItemSettings } from "#toolkit/toolkit";
import type { KLORMenu } from "../popups/menus.ts";
import { shareWidget } from "../vocabulary.ts";
import { type IconButtonOptions, KLORIconButton } from "./buttons.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.menubutton": typeof KLORMenuButton;
    "klor.contextmenubutton": typeof KLORContextMenuButton;
  }
}

export interface MenuButtonOptions extends IconButtonOptions {
  menuType?: string;
  /** Settings of the menu. */
  menuOptions?: ItemSettings;
  menuItems?: Item[];
}

/** A button that opens a menu. Without entries it is disabled. */
export class KLORMenuButton<Options extends MenuButtonOptions = MenuButtonOptions> extends KLORIconButton<Options> {
  static override readonly options: Defaults<KLORMenuButton> = {
    ...KLORIconButton.options,
    ui: "klor-menu",
    menuType: "klor.contextmenu",
    menuOptions: {},
  };
  protected static override readonly iconName: string | undefined = "menu";
  protected static override readonly transparent: boolean = true;

  /** Entries that a class always has. */
  readonly items: Item[] = [];
  /** Created with the first entries. */
  __menu?: KLORMenu;

  override initialize(): void {
    super.initialize();
    this.element.ariaHasPopup = "menu";
    this.setMenuItems([...(this.__settings.menuItems ?? []), ...this.items]);
    // a tap is fired a moment after the finger is lifted, and the entries may be gone by then
    this.on("tap", () => this.getDisabled() || this.#open(), undefined, { own: true });
  }

  /** The menu takes its name from the button that has the focus, and returns the focus to it. */
  #open(): void {
    this.element.focus({ preventScroll: true });
    this.__menu?.showMenu();
  }

  protected override __takeMember(name: string, value: unknown): void {
    if (name !== "menuItems") super.__takeMember(name, value);
  }

  setMenuItems(given?: Item[] | null): Item[] {
    const entries = given ?? [];
    if (this.__menu) this.__menu.setItems(entries);
    else if (entries.length > 0) this.__menu = this.#createMenu(entries);
    this.setDisabled(entries.length === 0);
    if (entries.length === 0) this.__menu?.closeMenu(); // the screen has changed, and an open menu would cover the new one
    return entries;
  }

  #createMenu(items: Item[]): KLORMenu {
    return KLOR.create<KLORMenu>(this.readOption("menuType") as string, {
      cls: "klor-actions-menu",
      items,
      ...(this.readOption("menuOptions") as ItemSettings),
    });
  }

  getMenuItems(): Component[] {
    return this.__menu?.getInnerItems() ?? [];
  }

  addMenuItem(entry: Item, index?: number): void {
    if (!this.__menu) this.setMenuItems([entry]);
    else {
      this.__menu.insert(index ?? this.getMenuItems().length, entry);
      this.enable();
    }
  }

  closeMenu(): void {
    this.__menu?.closeMenu();
  }

  override destroy(): void {
    this.__menu?.destroy();
    super.destroy();
  }
}

/** The menu of actions for the open screen. */
export class KLORContextMenuButton extends KLORMenuButton {
  static override readonly options: Defaults<KLORContextMenuButton> = {
    ...KLORMenuButton.options,
    ui: "klor-contextmenu",
    text: "Actions",
    menuOptions: { stretchY: true, autoWidth: false },
  };
  protected static override readonly iconName: string | undefined = undefined;
}

shareWidget("controls.impl.KLORMenuButton", "klor.menubutton", KLORMenuButton);
shareWidget("controls.impl.KLORContextMenuButton", "klor.contextmenubutton", KLORContextMenuButton);
