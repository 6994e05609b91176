import { type Component as AnyComponent, Component, type ComponentOptions, type Edge } from "./component.ts";
import type { Accessors, Defaults } from "./configurable.ts";
import { arrange, type Layout, layoutOf } from "./layout.ts";
import { create } from "./registry.ts";
import { Scroller } from "./scroller.ts";

/** A component, or the settings to create one of the type `xtype`. */
export type Item = AnyComponent | ItemSettings;

export type ItemSettings = ComponentOptions & { xtype?: string; [setting: string]: unknown };

export interface ContainerOptions extends ComponentOptions {
  items?: Item | Item[];
  layout?: Layout | Layout["type"];
  /** The type of items that don't name one. */
  defaultType?: string;
  /** Settings for all items, which their own settings override. */
  defaults?: ItemSettings;
  scrollable?: boolean | "vertical" | "horizontal" | "both" | null;
}

export interface Container<Options extends ContainerOptions = ContainerOptions>
  extends Accessors<Omit<ContainerOptions, keyof ComponentOptions | "items" | "scrollable">> {
  readonly __settings: Options;
}

/** A component that holds others. */
export class Container<Options extends ContainerOptions = ContainerOptions> extends Component<Options> {
  static override readonly options: Defaults<Container> = {
    ...Component.options,
    layout: "default",
    defaultType: "klor.container",
    defaults: undefined,
    scrollable: undefined,
    items: undefined,
  };

  readonly #inner = document.createElement("div");
  readonly #items: AnyComponent[] = [];
  #scroller?: Scroller;
  #activeItem?: AnyComponent;

  override get innerElement(): HTMLElement {
    return this.#inner;
  }

  protected override __construct(): void {
    this.element.classList.add("x-container");
    this.#inner.className = "x-inner";
    this.element.append(this.#inner);
    super.__construct();
  }

  protected updateLayout(layout: Layout | Layout["type"]): void {
    arrange(this.#inner, layoutOf(layout));
  }

  get #isCards(): boolean {
    return layoutOf(this.getLayout() ?? "default").type === "card";
  }

  protected updateScrollable(scrollable: ContainerOptions["scrollable"]): void {
    const direction = scrollable === true ? "both" : scrollable || "";
    this.#inner.dataset["scroll"] = direction;
    this.#scroller = direction ? new Scroller(this.#inner) : undefined;
    this.#inner.tabIndex = direction ? 0 : -1;
  }

  setScrollable(scrollable: ContainerOptions["scrollable"]): void {
    this.writeOption("scrollable", scrollable);
  }

  /** Undefined if the container doesn't scroll. */
  getScrollable(): Scroller | undefined {
    return this.#scroller;
  }

  getScroller(): Scroller | undefined {
    return this.getScrollable();
  }

  protected updateItems(items: Item | Item[]): void {
    this.add(items);
  }

  /** Replaces everything that the container holds. */
  setItems(items: Item | Item[]): void {
    this.removeAll(true);
    this.add(items);
  }

  add<T extends AnyComponent = AnyComponent>(items: Item | Item[]): T {
    return this.insert<T>(this.getInnerItems().length, items);
  }

  /** A position past the end adds the items at the end. */
  insert<T extends AnyComponent = AnyComponent>(index: number, items: Item | Item[]): T {
    let added: AnyComponent | undefined;
    let position = index;
    for (const item of [items].flat()) {
      added = this.__createItem(item);
      this.__place(added, position++);
    }
    return added as T;
  }

  /** Creates a component from settings. An existing component is returned as it is. */
  protected __createItem(item: Item): AnyComponent {
    if (item instanceof Component) return item as AnyComponent;
    const { xtype = this.getDefaultType() ?? "klor.container", ...settings } = { ...this.getDefaults(), ...item };
    return create<AnyComponent>(xtype, settings);
  }

  protected __place(item: AnyComponent, index: number): void {
    item.parent?.remove(item, false);
    item.parent = this;
    const edge = item.getDocked();
    if (edge) {
      this.#items.push(item);
      this.__dock(item, edge);
    } else {
      const isLast = index >= this.#items.length; // saves long lists the search for the next item
      const neighbour = isLast ? undefined : this.getInnerItems()[index];
      this.#items.splice(neighbour ? this.#items.indexOf(neighbour) : this.#items.length, 0, item);
      if (!item.isFloating()) this.#inner.insertBefore(item.element, neighbour?.element ?? null);
      if (this.#isCards) this.#addCard(item);
    }
    item.fire("added", item, this);
  }

  /** The first docked item is the outermost on its side. */
  protected __dock(item: AnyComponent, edge: Edge): void {
    item.element.dataset["docked"] = edge;
    const isSide = edge === "left" || edge === "right";
    const row = isSide ? this.#sideRow() : this.element;
    const isFirst = edge === "top" || edge === "left";
    const middle = this.#inner.parentElement === row ? this.#inner : (this.#inner.parentElement as HTMLElement);
    if (isFirst) row.insertBefore(item.element, middle);
    else middle.after(item.element);
  }

  /** Items at the sides share a row with the content. */
  #sideRow(): HTMLElement {
    const parent = this.#inner.parentElement!;
    if (parent !== this.element) return parent;
    const row = document.createElement("div");
    row.className = "x-dock-row";
    this.#inner.replaceWith(row);
    row.append(this.#inner);
    return row;
  }

  /** Removes an item and, unless told otherwise, destroys it. */
  remove(item: AnyComponent, destroy = true): AnyComponent {
    if (this.#items.includes(item)) this.beforeItemLeaves(item);
    const index = this.#items.indexOf(item); // an item may destroy itself when it is told of its removal
    if (index >= 0) {
      if (item === this.#activeItem) this.#activeItem = undefined;
      this.#items.splice(index, 1);
      item.element.remove();
      item.parent = undefined;
      if (this.#isCards && !item.isDestroyed) item.__keepHidden(false);
    }
    if (destroy) item.destroy();
    return item;
  }

  removeInnerAt(index: number, destroy = true): void {
    const item = this.getAt(index);
    if (item) this.remove(item, destroy);
  }

  removeAll(destroy = true, withDocked = false): AnyComponent[] {
    const removed = withDocked ? [...this.#items] : this.getInnerItems();
    this.#activeItem = undefined;
    for (const item of removed) this.remove(item, destroy);
    return removed;
  }

  /** The items of the container in their order, without docked ones. */
  getInnerItems(): AnyComponent[] {
    return this.#items.filter((item) => !item.getDocked());
  }

  getItems(): AnyComponent[] {
    return [...this.#items];
  }

  getDockedItems(): AnyComponent[] {
    return this.#items.filter((item) => item.getDocked());
  }

  getAt<T extends AnyComponent = AnyComponent>(index: number): T | undefined {
    return this.getInnerItems()[index] as T | undefined;
  }

  indexOf(item: AnyComponent): number {
    return this.getInnerItems().indexOf(item);
  }

  /** Finds components at any depth, by "#" and their item id or id, or by their type name. */
  query<T extends AnyComponent = AnyComponent>(wanted: string): T[] {
    const name = wanted.replace(/^#/, "");
    const isMeant = (item: AnyComponent) =>
      wanted.startsWith("#") ? item.getItemId() === name || item.getId() === name : item.xtype === name;
    return this.#items.flatMap((item) => [
      ...(isMeant(item) ? [item as T] : []),
      ...(item instanceof Container ? item.query<T>(wanted) : []),
    ]);
  }

  /** The first component that `query` finds. */
  down<T extends AnyComponent = AnyComponent>(wanted: string): T | undefined {
    return this.query<T>(wanted)[0];
  }

  /** The card on screen. */
  getActiveItem<T extends AnyComponent = AnyComponent>(): T | undefined {
    return this.#activeItem as T | undefined;
  }

  /**
   * Shows another card, unless a listener on one of the two refuses. It is given itself, by its position or id, or by its
   * settings. Returns it, or false if nothing changes. The old card is hidden only after the current call has ended.
   */
  setActiveItem(card?: Item | number | string | null): AnyComponent | false {
    const next = this.__cardFor(card);
    const old = this.#activeItem;
    if (!next || next === old) return false;
    if (!next.fire("beforeactivate", next, old) || old?.fire("beforedeactivate", old, next) === false) return false;
    this.#activeItem = next;
    setTimeout(() => this.__switchCards(next, old));
    old?.fire("deactivate", old, next);
    next.fire("activate", next, old);
    return next;
  }

  /** Adds it if it isn't here yet. */
  protected __cardFor(card?: Item | number | string | null): AnyComponent | undefined {
    if (typeof card === "number") return this.getAt(card);
    if (typeof card === "string")
      return this.getInnerItems().find((item) => [item.getItemId(), item.getId()].includes(card));
    if (!card) return undefined;
    const item = this.__createItem(card);
    if (item.parent !== this) this.add(item);
    return item;
  }

  /** Hides the old card and shows the new one. */
  protected __switchCards(next: AnyComponent, old?: AnyComponent): void {
    if (old && !old.isDestroyed) old.hide();
    if (next.isDestroyed || this.#activeItem !== next) return;
    next.show();
    this.fire("activeitemchange", this, next, old);
  }

  /** Whether an item that is being destroyed has to stay until another one has taken its place. */
  holdsBack(_item: AnyComponent): boolean {
    return false;
  }

  /** Hides a card before it is removed or destroyed, so that it is told that it leaves the screen. */
  beforeItemLeaves(item: AnyComponent): void {
    if (this.#isCards && !item.getDocked() && !item.isHidden()) item.hide();
  }

  /**
   * Shows the first of the cards that a container is created with at once. The first card that is added to an empty container
   * is shown a moment later, with all events.
   */
  #addCard(item: AnyComponent): void {
    const isFirst = !this.#activeItem && this.__settings.items !== undefined && this.getInnerItems().length === 1;
    if (isFirst) {
      this.#activeItem = item;
      return;
    }
    item.__keepHidden(true);
    if (!this.#activeItem) {
      setTimeout(() => {
        if (!this.#activeItem && !item.isDestroyed) this.setActiveItem(item);
      });
    }
  }

  override destroy(): void {
    // hides the container while one of its items still has the focus, which then returns to where it came from
    if (this.isFloating() && this.__floating.isOpen) this.hide();
    if (this.isDestroyed) return;
    for (const item of [...this.#items]) item.destroy();
    super.destroy();
  }
}
