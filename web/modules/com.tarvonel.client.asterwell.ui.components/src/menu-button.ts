import { DropDownButton, type DropDownOptions, KLORPanel, openMenu } from "#toolkit/shared/controls";
import { Button, type ButtonOptions, type Defaults, type Item, moveByKeys } from "#toolkit/toolkit";

/** An entry of a menu. Any further members are copied to its button, where the handler can read them. */
export interface MenuEntry {
  text: string;
  disabled?: boolean;
  handler?(entry: Button): void;
  [member: string]: unknown;
}

export interface MenuButtonOptions extends Omit<DropDownOptions, "menuItems"> {
  menuItems?: MenuEntry[];
}

/**
 * A button that opens a menu below itself. The menu closes after a choice, on Escape, or on a tap elsewhere.
 *
 *     const actions = MenuButton.create({ text: "Actions", menuItems: [{ text: "Delete", handler: () => … }] });
 *     actions.entries[0]!.disable();
 */
export class MenuButton<Options extends MenuButtonOptions = MenuButtonOptions> extends DropDownButton<Options> {
  static override readonly options: Defaults<MenuButton> = {
    ...DropDownButton.options,
    menuItems: [],
  };

  override initialize(): void {
    super.initialize();
    this.element.ariaHasPopup = "menu";
    // closes the menu when the keyboard focus leaves it
    const leave = ({ key }: KeyboardEvent) => key === "Tab" && this.getMenu().hide();
    this.getMenu().element.addEventListener("keydown", leave, { signal: this.__lifetime });
  }

  /** The buttons in the order of the menu. Each can be enabled, disabled and renamed separately. */
  get __entries(): Button[] {
    return this.getMenu().getInnerItems() as Button[];
  }

  protected override __createMenu(): Menu {
    return Menu.create({ items: this.getMenuItems() ?? [] });
  }

  override onTap(event: Event): boolean {
    return this.__entries.length > 0 && super.onTap(event);
  }

  override onShowHandler(): void {
    this.element.ariaExpanded = "true";
  }

  override onHideHandler(): void {
    this.element.ariaExpanded = "false";
  }
}

/** A menu without a button of its own: `Menu.create({ items: [{ text: "Delete", handler: () => … }] }).showBy(field)`. */
export class Menu extends KLORPanel {
  static override readonly options: Defaults<Menu> = {
    ...KLORPanel.options,
    cls: "dpx-menu explorer-menu",
    layout: { type: "vbox", align: "stretch" },
    centered: true,
    hidden: true,
    hideOnMaskTap: true,
  };

  override initialize(): void {
    super.initialize();
    this.innerElement.role = "menu";
    moveByKeys(this.element, this.__lifetime);
  }

  protected override __createItem(entry: Item): Button {
    return entry instanceof Button ? entry : buttonOf(entry as MenuEntry, () => this.hide());
  }
}

/** A button that opens a menu below itself if it is given one, or the entries for one. */
export class KLORButton extends Button<ButtonOptions & { menu?: Menu | { items?: MenuEntry[] } | null }> {
  override initialize(): void {
    super.initialize();
    const { menu } = this.__settings;
    if (!menu) return;
    const shown = menu instanceof Menu ? menu : Menu.create(menu);
    this.on("tap", () => openMenu(shown, this.element, "tl-bl?"));
    this.on("destroy", () => shown.destroy());
  }
}

function buttonOf(entry: MenuEntry, close: () => void): Button {
  const button = Button.create({ ui: "klor-menu-button", ...entry });
  button.element.role = "menuitem";
  // the menu closes before the choice's handler runs, so that the focus is back on the menu's button if that opens a dialog
  button.on("tap", close, undefined, { order: "before" });
  return button;
}
