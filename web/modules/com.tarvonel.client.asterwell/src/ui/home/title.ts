/*
 * Shows a title bar whose menu is filled with the entries that its creator passes in. Logo and
 * ring both stay in the title, and loading only swaps which of them is hidden.
 */
import { MenuButton, type MenuEntry } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type Component, type Defaults, define, TitleBar, type TitleBarOptions } from "#toolkit/toolkit";

interface TitleOptions extends TitleBarOptions {
  entries: MenuEntry[];
}

/** Menu and name of a stand-alone explorer. */
export class Title extends TitleBar<TitleOptions> {
  static override readonly options: Defaults<Title> = {
    ...TitleBar.options,
    cls: "dpx-console-titlebar explorer-title",
    title: "Gearlens",
  };

  readonly #logo = sign("logo img");
  readonly #ring = sign("logo spinner x-spinner");
  /**
   * Set in initialize, so getMenu and __entry can't be used before that has run.
   */
  #menu!: MenuButton;

  override initialize(): void {
    super.initialize();
    this.element.querySelector(".x-title")!.append(this.#logo, this.#ring);
    this.showLoading(false);
    const { entries: menuItems } = this.__settings;
    this.#menu = this.add(
      MenuButton.create({ ariaLabel: translateWords("Menu"), iconCls: "menu", ui: "klor-default", menuItems }),
    );
  }

  /** Shows a spinning ring instead of the logo. */
  showLoading(isLoading: boolean): void {
    this.#logo.hidden = isLoading;
    this.#ring.hidden = !isLoading;
  }

  getMenu(): ReturnType<MenuButton["getMenu"]> {
    return this.#menu.getMenu();
  }

  /**
   * The itemId must be one that an entry was created with, such as "syncData" from the home
   * screen. For an unknown one, find yields undefined although the type promises a component.
   */
  __entry(itemId: string): Component {
    return this.#menu.__entries.find((entry) => entry.getItemId() === itemId)!;
  }
}

function sign(className: string): HTMLElement {
  return Object.assign(document.createElement("span"), { className });
}

define("com.tarvonel.client.asterwell.home.Title", undefined, Title);
