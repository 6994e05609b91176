import { type Accessors, type ButtonOptions, type Defaults, type Item, moveByKeys } from "#toolkit/toolkit";
import { KLORButton } from "./buttons.ts";
import { KLORPanel } from "./panels.ts";

interface MenuSettings {
  menuItems?: Item[];
  menuCls?: string;
  /** The corner of the menu, and the corner of the button where it is placed; see `showBy`. */
  menuPosition?: string;
}

export interface DropDownOptions extends ButtonOptions, MenuSettings {}

/** A button that opens a small menu beside itself. Choosing an entry closes the menu. */
export interface DropDownButton<Options extends DropDownOptions = DropDownOptions> extends Accessors<MenuSettings> {
  readonly __settings: Options;
}
export class DropDownButton<Options extends DropDownOptions = DropDownOptions> extends KLORButton<Options> {
  static override readonly options: Defaults<DropDownButton> = {
    ...KLORButton.options,
    menuItems: [],
    menuCls: "",
    menuPosition: "tl-bl?",
  };

  #menu?: KLORPanel;

  getMenu(): KLORPanel {
    if (!this.#menu) {
      this.#menu = this.__createMenu();
      this.#menu.on("show", () => this.onShowHandler());
      this.#menu.on("hide", () => this.onHideHandler());
    }
    return this.#menu;
  }

  protected __createMenu(): KLORPanel {
    return createMenu(this.getMenuItems(), this.getMenuCls());
  }

  protected updateMenuItems(items: Item[]): void {
    this.#menu?.removeAll();
    this.#menu?.add(items);
  }

  /** Opens the menu, and keeps the tap from the elements around the button. Does nothing when it is called without a DOM event. */
  override onTap(event: Event): boolean {
    if (!(event instanceof Event)) return false;
    event.stopPropagation();
    openMenu(this.getMenu(), this.element, this.getMenuPosition());
    return false;
  }

  /** Called each time the menu has opened. */
  onShowHandler(): void {}

  /** Called each time the menu has closed. */
  onHideHandler(): void {}

  override destroy(): void {
    this.#menu?.destroy();
    super.destroy();
  }
}

/** A small menu, to be shown beside something. */
function createMenu(items: Item[] = [], cls = ""): KLORPanel {
  const menu = KLORPanel.create({
    cls: ["dpx-menu", cls],
    layout: { type: "vbox", align: "stretch" },
    hidden: true,
    hideOnMaskTap: true,
    items,
  });
  menu.innerElement.role = "group";
  moveByKeys(menu.element, menu.__lifetime);
  return menu;
}

export interface MenuEntry {
  text: string;
  iconCls?: string;
  choose(): unknown;
}

const shown = new WeakMap<HTMLElement, KLORPanel>();

/** Shows a menu that exists only while it is open. A second tap closes it. */
export function showMenu(entries: MenuEntry[], target: HTMLElement, position?: string): void {
  const open = shown.get(target);
  if (open) {
    open.hide();
    return;
  }
  const items = entries.map(({ choose, ...entry }) => ({
    xtype: "klor.button",
    ...entry,
    handler: () => {
      menu.hide();
      void choose();
    },
  }));
  const menu = createMenu(items);
  menu.on("hide", () => {
    shown.delete(target);
    menu.destroy();
  });
  shown.set(target, menu);
  openMenu(menu, target, position);
}

/** Shows a menu beside its button, with the focus on the first entry. A second tap closes it. */
export function openMenu(menu: KLORPanel, target: HTMLElement, position?: string): void {
  if (!menu.isHidden()) {
    menu.hide();
    return;
  }
  menu.showBy(target, position);
  menu.innerElement.querySelector<HTMLElement>("button:enabled, input:enabled")?.focus();
}
