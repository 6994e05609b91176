import type { Component } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { Container, type ContainerOptions, type Item } from "../core/container.ts";
import { Button } from "./button.ts";
import { TitleBar } from "./title-bar.ts";

export interface TabPanelOptions extends ContainerOptions {
  tabBarPosition?: "top" | "bottom";
}

type Card = Component & { title?: string; getTitle?(): string | undefined };

/** Cards, with a tab for each that has a title. */
export interface TabPanel<Options extends TabPanelOptions = TabPanelOptions>
  extends Accessors<Omit<TabPanelOptions, keyof ContainerOptions>> {
  readonly __settings: Options;
}
export class TabPanel<Options extends TabPanelOptions = TabPanelOptions> extends Container<Options> {
  static override readonly options: Defaults<TabPanel> = {
    ...Container.options,
    layout: "card",
    tabBarPosition: "top",
  };

  #tabBar?: TitleBar;
  #isEnding = false;
  readonly #tabs = new Map<Component, Button>();
  /** Cards to remove as soon as another one is on the screen, and whether to destroy them. */
  readonly #leaving = new Map<Component, boolean>();

  /** The row of tabs, to which other components can be added. */
  getTabBar(): TitleBar {
    if (!this.#tabBar) {
      this.#tabBar = TitleBar.create({ docked: this.getTabBarPosition() ?? "top", cls: "x-tab-bar" });
      this.#tabBar.innerElement.setAttribute("role", "tablist");
      this.add(this.#tabBar);
    }
    return this.#tabBar;
  }

  protected override __place(item: Component, index: number): void {
    super.__place(item, index);
    const title = (item as Card).getTitle?.() ?? (item as Card).title;
    if (item.getDocked() || title === undefined) return;
    const tab = Button.create({ text: title, cls: "x-tab" });
    tab.element.setAttribute("role", "tab");
    tab.on("tap", () => this.__onTabTap(item), undefined, { own: true });
    this.#tabs.set(item, tab);
    this.getTabBar().insert(this.indexOf(item), tab);
    this.#markTabs();
  }

  /** The tab of a card, to disable it or to change its text. */
  getTab(card: Component): Button | undefined {
    return this.#tabs.get(card);
  }

  protected __onTabTap(card: Component): void {
    this.setActiveItem(card);
  }

  override setActiveItem(card: Item | number | string): Component | false {
    const shown = super.setActiveItem(card);
    this.#markTabs();
    return shown;
  }

  protected override __switchCards(next: Component, old?: Component): void {
    super.__switchCards(next, old);
    this.#markTabs();
    for (const [card, destroy] of this.#leaving) this.remove(card, destroy);
  }

  /**
   * Removes a card. The one on the screen stays until another one has taken its place: the one that `__pickNext` names, or the
   * next to be activated.
   */
  override remove(item: Component, destroy = true): Component {
    if (this.#isNeeded(item)) {
      const next = this.__pickNext(this.indexOf(item));
      if (next) this.setActiveItem(next);
      else if (!item.isDestroyed) {
        this.#leaving.set(item, destroy);
        return item;
      }
    }
    this.#leaving.delete(item);
    this.#tabs.get(item)?.destroy();
    this.#tabs.delete(item);
    return super.remove(item, destroy);
  }

  override holdsBack(item: Component): boolean {
    const isHeld = this.#isNeeded(item) && !this.__pickNext(this.indexOf(item));
    if (isHeld) this.#leaving.set(item, true);
    return isHeld;
  }

  /** Whether another card must take its place first: it is on the screen, and there are others. */
  #isNeeded(item: Component): boolean {
    return item === this.getActiveItem() && !this.#isEnding && this.getInnerItems().length > 1;
  }

  override destroy(): void {
    this.#isEnding = true;
    super.destroy();
  }

  /** The card to show when the one at this position is removed. */
  protected __pickNext(position: number): Component | undefined {
    return this.getAt(position === 0 ? 1 : position - 1);
  }

  #markTabs(): void {
    const active = this.getActiveItem();
    for (const [card, tab] of this.#tabs) {
      tab.element.ariaSelected = String(card === active);
      tab.element.setAttribute("aria-controls", card.getId()!);
    }
  }
}
