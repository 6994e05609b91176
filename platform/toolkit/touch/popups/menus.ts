import { KLOR } from "#lib/utils";
import { type Edge, moveByKeys, offerAsOptions, Panel, type PanelOptions, viewport } from "#toolkit/toolkit";
import { offer } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.menu": typeof KLORMenu;
    "klor.contextmenu": typeof KLORContextMenu;
    "klor.navmenu": typeof KLORNavMenu;
    "klor.infodropdown": typeof KLORInfoDropDown;
    "klor.toast": typeof KLORToast;
  }
}

export interface MenuOptions extends PanelOptions {
  side?: Edge;
  /** False makes the menu only as high as its entries. */
  stretchY?: boolean;
  /** Makes it as wide as its widest entry. */
  autoWidth?: boolean;
}

/** Room for the frame of an entry, and for its badge. */
const FRAME = 50;

/** A menu that slides in from a side of the screen, and goes with a tap on one of its buttons or beside it. */
export class KLORMenu<Options extends MenuOptions = MenuOptions> extends Panel<Options> {
  static override readonly options: MenuOptions & Record<string, unknown> = {
    ui: "klor-default",
    scrollable: "vertical",
    layout: { type: "vbox", align: "stretch" },
    defaultType: "klor.button",
    modal: true,
  };

  readonly side: Edge = "right";
  readonly stretchY: boolean = true;
  readonly autoWidth: boolean = true;

  protected override initialize(): void {
    super.initialize();
    this.writeOption("hidden", true);
    this.on("show", () => this.onMenuOpen(), undefined, { own: true });
    this.on("hide", () => this.onMenuClose(), undefined, { own: true });
    const leave = () => {
      this.hideMenu();
      return false;
    };
    this.on("masktap", leave, undefined, { own: true });
    this.on("escape", leave, undefined, { own: true });
    moveByKeys(this.innerElement, this.lifetime);
    this.innerElement.addEventListener(
      "click",
      (event) => (event.target as HTMLElement).closest(".x-button") && this.hideMenu(),
      { signal: this.lifetime },
    );
  }

  /** For classes of other modules, which hear by these two that the menu has come and gone. */
  onMenuOpen(): void {}

  onMenuClose(): void {}

  showMenu(): void {
    const screen = viewport();
    screen.setMenu(this, this.side);
    if (this.parent !== screen) screen.add(this);
    screen.showMenu(this.side);
    if (this.autoWidth && this.getScrollable()) this.#fitWidth();
    if (!this.stretchY) this.#fitHeight();
    // else the keyboard would begin with what scrolls
    if (this.getModal()) this.innerElement.querySelector<HTMLElement>("button:enabled")?.focus();
  }

  #fitWidth(): void {
    const { style } = this.innerElement;
    style.width = "max-content";
    const widths = this.getInnerItems().map(
      (item) => item.element.offsetWidth + (item.element.querySelector(".x-button-badge:not([hidden])") ? FRAME : 0),
    );
    const limit = Math.floor(innerWidth * 0.9);
    if (widths.length > 0) style.width = `${Math.min(Math.max(...widths) + FRAME, limit)}px`;
  }

  #fitHeight(): void {
    const height = this.getInnerItems().reduce((sum, { element }) => sum + element.offsetHeight, 0);
    if (height > 0) this.setHeight(Math.min(height + 20, innerHeight - 40));
  }

  hideMenu(): void {
    const screen = viewport();
    if (screen.getMenu(this.side) === this) screen.removeMenu(this.side, true);
  }

  closeMenu(): void {
    if (!this.isHidden()) this.hideMenu();
  }
}

offerAsOptions(KLORMenu, "side", "stretchY", "autoWidth");

export class KLORContextMenu extends KLORMenu {}

export class KLORNavMenu extends KLORMenu {
  static override readonly options: MenuOptions & Record<string, unknown> = { scrollable: null, width: "120px" };

  override readonly side: Edge = "left";
  override readonly autoWidth: boolean = false;
}

export interface InfoDropDownOptions extends MenuOptions {
  dismissOnTap?: boolean;
}

/** Drops from the top and leaves the rest of the screen to the technician. */
export class KLORInfoDropDown<Options extends InfoDropDownOptions = InfoDropDownOptions> extends KLORMenu<Options> {
  static override readonly options: InfoDropDownOptions & Record<string, unknown> = {
    modal: false,
    cls: "klor-info-dropdown",
  };

  override readonly side: Edge = "top";
  readonly dismissOnTap: boolean = true;

  override get isTransient(): boolean {
    return true;
  }

  protected override initialize(): void {
    super.initialize();
    this.element.addEventListener("click", () => this.dismissOnTap && this.hideMenu(), { signal: this.lifetime });
  }

  showDropDown(): void {
    this.showMenu();
  }
}

offerAsOptions(KLORInfoDropDown, "dismissOnTap");

/** Says something and goes by itself. */
export class KLORToast extends KLORInfoDropDown {
  static override readonly options: InfoDropDownOptions & Record<string, unknown> = { scrollable: null };

  readonly duration: number = 5000;

  /** Who goes back while a notice is shown means the screen. */
  override get isTransient(): boolean {
    return false;
  }

  protected override initialize(): void {
    super.initialize();
    this.element.role = "status";
  }

  override showMenu(duration?: number): void {
    KLOR.timer.job(`${this.getId()}.showMenu`, duration || this.duration, () => this.hideMenu());
    super.showMenu();
  }
}

offerAsOptions(KLORToast, "duration");

offer("popups.KLORMenu", "klor.menu", KLORMenu);
offer("popups.KLORContextMenu", "klor.contextmenu", KLORContextMenu);
offer("popups.KLORNavMenu", "klor.navmenu", KLORNavMenu);
offer("popups.KLORInfoDropDown", "klor.infodropdown", KLORInfoDropDown);
offer("popups.KLORToast", "klor.toast", KLORToast);
