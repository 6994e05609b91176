import { KLOR } from "#lib/utils";
import {
  type Accessors,
  type Defaults,
  type Edge,
  moveByKeys,
  Panel,
  type PanelOptions,
  viewport,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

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

/** Pixels for the frame of an entry, and for its badge. */
const FRAME = 50;

/** A menu that slides in from a side of the screen. A tap on one of its buttons, or beside it, closes it. */
export interface KLORMenu<Options extends MenuOptions = MenuOptions>
  extends Accessors<Required<Pick<MenuOptions, "side" | "stretchY" | "autoWidth">>> {
  readonly __settings: Options;
}
export class KLORMenu<Options extends MenuOptions = MenuOptions> extends Panel<Options> {
  static override readonly options: Defaults<KLORMenu> = {
    ...Panel.options,
    ui: "klor-default",
    scrollable: "vertical",
    layout: { type: "vbox", align: "stretch" },
    defaultType: "klor.button",
    modal: true,
    side: "right",
    stretchY: true,
    autoWidth: true,
  };

  override initialize(): void {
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
    moveByKeys(this.innerElement, this.__lifetime);
    this.innerElement.addEventListener(
      "click",
      (event) => (event.target as HTMLElement).closest(".x-button") && this.hideMenu(),
      { signal: this.__lifetime },
    );
  }

  /** Called when the menu has opened and closed, for classes that are derived from it. */
  onMenuOpen(): void {}

  onMenuClose(): void {}

  showMenu(): void {
    const screen = viewport();
    screen.setMenu(this, this.getSide());
    if (this.parent !== screen) screen.add(this);
    screen.showMenu(this.getSide());
    if (this.getAutoWidth() && this.getScrollable()) this.#fitWidth();
    if (!this.getStretchY()) this.#fitHeight();
    // otherwise the element that scrolls would get the focus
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
    if (screen.getMenu(this.getSide()) === this) screen.removeMenu(this.getSide(), true);
  }

  closeMenu(): void {
    if (!this.isHidden()) this.hideMenu();
  }
}

export class KLORContextMenu extends KLORMenu {}

export class KLORNavMenu extends KLORMenu {
  static override readonly options: Defaults<KLORNavMenu> = {
    ...KLORMenu.options,
    scrollable: null,
    width: "120px",
    side: "left",
    autoWidth: false,
  };
}

export interface InfoDropDownOptions extends MenuOptions {
  dismissOnTap?: boolean;
}

/** Slides down from the top. The rest of the screen can still be used. */
export interface KLORInfoDropDown<Options extends InfoDropDownOptions = InfoDropDownOptions>
  extends Accessors<Pick<InfoDropDownOptions, "dismissOnTap">> {
  readonly __settings: Options;
}
export class KLORInfoDropDown<Options extends InfoDropDownOptions = InfoDropDownOptions> extends KLORMenu<Options> {
  static override readonly options: Defaults<KLORInfoDropDown> = {
    ...KLORMenu.options,
    modal: false,
    cls: "klor-info-dropdown",
    side: "top",
    dismissOnTap: true,
  };

  override get isTransient(): boolean {
    return true;
  }

  override initialize(): void {
    super.initialize();
    this.element.addEventListener("click", () => this.getDismissOnTap() && this.hideMenu(), {
      signal: this.__lifetime,
    });
  }

  showDropDown(): void {
    this.showMenu();
  }
}

interface NoticeOptions extends InfoDropDownOptions {
  /** In milliseconds. */
  duration?: number;
}

/** A short notice that disappears by itself. */
export interface KLORToast extends Accessors<Required<Pick<NoticeOptions, "duration">>> {}
export class KLORToast extends KLORInfoDropDown<NoticeOptions> {
  static override readonly options: Defaults<KLORToast> = {
    ...KLORInfoDropDown.options,
    scrollable: null,
    duration: 5000,
  };

  /** Somebody who presses the back key while a notice is shown wants to leave the screen. */
  override get isTransient(): boolean {
    return false;
  }

  override initialize(): void {
    super.initialize();
    this.element.role = "status";
  }

  override showMenu(duration?: number): void {
    KLOR.timer.job(`${this.getId()}.showMenu`, duration || this.getDuration(), () => this.hideMenu());
    super.showMenu();
  }
}

shareWidget("popups.KLORMenu", "klor.menu", KLORMenu);
shareWidget("popups.KLORContextMenu", "klor.contextmenu", KLORContextMenu);
shareWidget("popups.KLORNavMenu", "klor.navmenu", KLORNavMenu);
shareWidget("popups.KLORInfoDropDown", "klor.infodropdown", KLORInfoDropDown);
shareWidget("popups.KLORToast", "klor.toast", KLORToast);
