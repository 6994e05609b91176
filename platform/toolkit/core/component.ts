import { byId, forget, giveId, remember } from "./by-id.ts";
import { type Accessors, Configurable, type Defaults, withBodyOf } from "./configurable.ts";
import type { Container } from "./container.ts";
import { Floating, type FloatingOptions } from "./floating.ts";
import { createMask, type MaskOptions } from "./mask.ts";
import type { Listeners, Observable } from "./observable.ts";
import { create, namesOf } from "./registry.ts";
import { followScreen, type ScreenClass, screenClass } from "./screen-class.ts";
import { classesIn } from "./style-classes.ts";

export type Length = number | string;
export type Edge = "top" | "right" | "bottom" | "left";

/** Adds something to a component, and is created together with it. */
export interface Plugin {
  id?: string;
  init(host: Component): void;
  /** Called when the component is destroyed. */
  destroy?(): void;
}

/** A plug-in, or the settings to create one of the type `type`. */
export type PluginSettings = Plugin | { type: string; id?: string; [setting: string]: unknown };

export interface ComponentOptions extends FloatingOptions {
  id?: string;
  /** The id by which a screen finds the component. Several may share one. */
  itemId?: string;
  cls?: string | string[];
  baseCls?: string;
  /** The name of a look: the element gets the class `ui-` with this name. */
  ui?: string;
  style?: string | Partial<CSSStyleDeclaration>;
  /** Markup. The caller escapes values from records. */
  html?: string;
  hidden?: boolean;
  disabled?: boolean;
  width?: Length;
  height?: Length;
  minWidth?: Length;
  minHeight?: Length;
  maxWidth?: Length;
  maxHeight?: Length;
  /** The component's share of the space that its neighbours leave free. */
  flex?: number;
  margin?: Length;
  padding?: Length;
  docked?: Edge;
  tooltip?: string;
  /** The name that a screen reader says, if no text on the screen names the component. */
  ariaLabel?: string;
  listeners?: Listeners;
  /** Plug-ins start before the options of derived classes are set. */
  plugins?: PluginSettings[];
  /** Options for wide and for narrow screens. They are set again when the screen turns. */
  responsiveConfig?: Partial<Record<ScreenClass, object>>;
  /** Style classes while the component is disabled. */
  disabledCls?: string;
  /** Covers the component from the beginning; see `setMasked`. */
  masked?: Mask;
}

type Mask = false | (MaskOptions & { xtype?: string });

/** The base class of everything on a screen. */
export interface Component<Options extends ComponentOptions = ComponentOptions>
  extends Accessors<Omit<ComponentOptions, "plugins" | "masked">> {
  readonly __settings: Options;
}

export class Component<Options extends ComponentOptions = ComponentOptions> extends Configurable<Options> {
  static override readonly options: Defaults<Component> = {
    id: undefined,
    itemId: undefined,
    baseCls: undefined,
    ui: undefined,
    cls: undefined,
    style: undefined,
    html: undefined,
    width: undefined,
    height: undefined,
    minWidth: undefined,
    minHeight: undefined,
    maxWidth: undefined,
    maxHeight: undefined,
    flex: undefined,
    margin: undefined,
    padding: undefined,
    docked: undefined,
    tooltip: undefined,
    ariaLabel: undefined,
    listeners: undefined,
    responsiveConfig: undefined,
    left: undefined,
    top: undefined,
    centered: undefined,
    modal: undefined,
    hideOnMaskTap: undefined,
    disabledCls: undefined,
    disabled: false,
    hidden: false,
    masked: undefined,
    plugins: undefined,
  };

  /** The element of the component. */
  readonly element: HTMLElement = this.__createElement();
  /** Aborts when the component is destroyed. Listeners that are added to elements with this signal are removed then. */
  readonly __lifetime: AbortSignal;
  parent?: Container;
  isDestroyed = false;

  readonly #lifetime = new AbortController();
  #floating?: Floating;
  #observer?: ResizeObserver;
  #isPainted = false;

  constructor(settings: Options = {} as Options) {
    super(withBodyOf(new.target, settings));
    this.__lifetime = this.#lifetime.signal;
  }

  protected __createElement(): HTMLElement {
    return document.createElement("div");
  }

  /** The element that holds the component's content. */
  get innerElement(): HTMLElement {
    return this.element;
  }

  protected override __construct(): void {
    this.element.classList.add("x-component");
    this.writeOption("id", this.__settings.id ?? giveId(this));
    super.__construct();
    if (this.getResponsiveConfig()) {
      this.#adaptToScreen();
      followScreen(() => this.#adaptToScreen(), this.__lifetime);
    }
    this.fire("initialize", this);
  }

  #adaptToScreen(): void {
    this.configure(this.getResponsiveConfig()?.[screenClass()] ?? {});
  }

  protected applyPlugins(plugins: PluginSettings[] | null): Plugin[] {
    return (plugins ?? []).map((plugin) => {
      if ("init" in plugin) return plugin as Plugin;
      const { type, ...settings } = plugin as { type: string };
      return create(type, settings) as unknown as Plugin;
    });
  }

  protected updatePlugins(plugins: Plugin[]): void {
    for (const plugin of plugins) plugin.init(this as unknown as Component);
  }

  getPlugins(): Plugin[] {
    return (this.readOption("plugins") as Plugin[] | undefined) ?? [];
  }

  getPlugin<T extends Plugin = Plugin>(id: string): T | undefined {
    return this.getPlugins().find((plugin) => plugin.id === id) as T | undefined;
  }

  /** Does nothing once the component is destroyed: what a screen has waited for may arrive after it was closed. */
  override writeOption(name: string, value: unknown): void {
    if (!this.isDestroyed) super.writeOption(name, value);
  }

  /** `xtype` only names the class, and doesn't become a member. */
  protected override __takeMember(name: string, value: unknown): void {
    if (name !== "xtype" && name !== "parent") super.__takeMember(name, value); // the parent is where it is placed
  }

  /** The type name that the class was last registered with. */
  get xtype(): string | undefined {
    return namesOf(this.constructor).typeName;
  }

  protected override __getBubbleTarget(): Observable | undefined {
    return this.__holder;
  }

  /** The component that contains this one: its parent or, for the component in a cell, the grid around it. */
  get __holder(): Component | undefined {
    if (this.parent) return this.parent as unknown as Component;
    const around = this.element.parentElement?.closest<HTMLElement>(".x-component");
    const holder = around ? byId(around.id) : undefined;
    return holder?.element === around ? holder : undefined;
  }

  getParent(): Container | undefined {
    return this.parent;
  }

  getElement(): HTMLElement {
    return this.element;
  }

  /** "painted" is fired each time the component appears on the screen, and "resize" when its size changes while it is there. */
  override on(...args: Parameters<Observable["on"]>): this {
    super.on(...args);
    if (!this.#observer && (args[0] === "painted" || args[0] === "resize")) this.#observeSize();
    return this;
  }

  /** Whether the component is on the screen, and "painted" has been fired for it. */
  protected get __isPainted(): boolean {
    return this.#isPainted;
  }

  #observeSize(): void {
    this.#observer = new ResizeObserver(() => {
      const wasPainted = this.#isPainted;
      this.#isPainted = this.element.offsetWidth > 0 || this.element.offsetHeight > 0;
      if (this.#isPainted) this.fire(wasPainted ? "resize" : "painted", this, this.element);
    });
    this.#observer.observe(this.element);
  }

  protected updateId(id: string, old?: string): void {
    if (old) forget(this, old);
    this.element.id = id;
    remember(this, id);
  }

  protected updateBaseCls(cls: string, old?: string): void {
    if (old) this.element.classList.remove(old);
    this.element.classList.add(cls);
  }

  protected updateUi(ui: string, old?: string): void {
    if (old) this.element.classList.remove(`ui-${old}`);
    if (ui) this.element.classList.add(`ui-${ui}`);
  }

  protected applyCls(cls: string | string[]): string[] {
    return [cls].flat().flatMap((each) => classesIn(each));
  }

  protected updateCls(cls: string[], old: string[] = []): void {
    this.element.classList.remove(...old);
    this.element.classList.add(...cls);
  }

  addCls(cls: string): void {
    const classes = this.applyCls((this.getCls() ?? []) as string[]);
    this.setCls([...new Set([...classes, ...this.applyCls(cls)])]);
  }

  removeCls(cls: string): void {
    const removed = this.applyCls(cls);
    this.setCls(this.applyCls((this.getCls() ?? []) as string[]).filter((each) => !removed.includes(each)));
  }

  toggleCls(cls: string, isOn: boolean): void {
    if (isOn) this.addCls(cls);
    else this.removeCls(cls);
  }

  protected updateStyle(style: string | Partial<CSSStyleDeclaration>): void {
    if (typeof style === "string") this.element.style.cssText += `;${style}`;
    else Object.assign(this.element.style, style);
  }

  protected updateHtml(html: string): void {
    this.innerElement.innerHTML = html ?? "";
  }

  protected updateWidth(width: Length): void {
    this.element.style.width = lengthText(width);
  }

  protected updateHeight(height: Length): void {
    this.element.style.height = lengthText(height);
  }

  protected updateMinWidth(width: Length): void {
    this.element.style.minWidth = lengthText(width);
  }

  protected updateMinHeight(height: Length): void {
    this.element.style.minHeight = lengthText(height);
  }

  protected updateMaxWidth(width: Length): void {
    this.element.style.maxWidth = lengthText(width);
  }

  protected updateMaxHeight(height: Length): void {
    this.element.style.maxHeight = lengthText(height);
  }

  protected updateFlex(flex: number): void {
    this.element.style.flex = flex ? `${flex} ${flex} 0` : "";
  }

  protected updateMargin(margin: Length): void {
    this.element.style.margin = sidesText(margin);
  }

  protected updatePadding(padding: Length): void {
    this.innerElement.style.padding = sidesText(padding);
  }

  protected updateTooltip(tooltip: string | null): void {
    this.element.title = tooltip ?? "";
  }

  /** The element that has the component's role, and so gets its name for screen readers. */
  protected get __namedElement(): HTMLElement {
    return this.element;
  }

  protected updateAriaLabel(label: string): void {
    this.__namedElement.ariaLabel = label;
  }

  protected updateDisabled(disabled: boolean): void {
    const classes = this.applyCls(this.getDisabledCls() ?? "");
    for (const each of ["x-disabled", ...classes]) this.element.classList.toggle(each, disabled);
    this.__blockInput(disabled);
  }

  /** Makes the component ignore touches and keys. */
  protected __blockInput(isBlocked: boolean): void {
    const isCovered = this.innerElement === this.element && Boolean(this.readOption("masked"));
    this.element.inert = isBlocked || isCovered;
  }

  enable(): void {
    this.setDisabled(false);
  }

  disable(): void {
    this.setDisabled(true);
  }

  isHidden(): boolean {
    return this.getHidden() ?? false;
  }

  protected updateHidden(hidden: boolean, old?: boolean): void {
    this.element.hidden = hidden;
    if (old === undefined) return;
    if (this.isFloating()) {
      if (hidden) this.__floating.hide();
      else this.__floating.show();
    }
    this.fire(hidden ? "hide" : "show", this);
  }

  show(): this {
    if (this.isDestroyed) return this;
    if (this.isFloating() && !this.__floating.isOpen) this.__keepHidden(true);
    this.setHidden(false);
    this.#floating?.rise();
    return this;
  }

  /** Shows or hides a component that hasn't been on the screen yet, without events. */
  __keepHidden(isHidden: boolean): void {
    this.__keepOption("hidden", isHidden);
    this.element.hidden = isHidden;
  }

  hide(): this {
    this.setHidden(true);
    return this;
  }

  /** Shows the component beside another one; `Floating.stand` explains the alignment. */
  showBy(target: Component | HTMLElement, alignment?: string): this {
    this.__floating.stand(target instanceof Component ? target.element : target, alignment);
    return this.show();
  }

  /** Whether the component floats above the screen, wherever it was added. */
  isFloating(): boolean {
    const hasPlace = this.getLeft() !== undefined || this.getTop() !== undefined || this.getCentered() === true;
    return hasPlace || this.#floating?.isPlaced === true;
  }

  /** Whether the back key closes the component before it leads to another screen. */
  get isTransient(): boolean {
    return this.getModal() === true || this.getHideOnMaskTap() === true;
  }

  get __floating(): Floating {
    this.#floating ??= new Floating(this as unknown as Component);
    return this.#floating;
  }

  /** Covers the component until the mask is set to false, so that nobody works with data that is about to change. */
  setMasked(mask: Mask): void {
    this.writeOption("masked", mask);
  }

  protected updateMasked(mask: Mask): void {
    this.element.querySelector(":scope > .x-mask")?.remove();
    this.innerElement.inert = Boolean(mask) || (this.innerElement === this.element && this.getDisabled() === true);
    if (mask) this.element.append(createMask(mask));
  }

  /** Brings the component to the top left of the first parent that scrolls. */
  scrollIntoView(): void {
    for (let parent = this.parent; parent; parent = parent.parent) {
      const scroller = parent.getScroller();
      if (!scroller) continue;
      const [mine, theirs] = [this.element, parent.innerElement].map((element) => element.getBoundingClientRect());
      scroller.scrollBy(mine!.x - theirs!.x, mine!.y - theirs!.y);
      return;
    }
  }

  /** Finds the nearest component around this one that belongs to a class. */
  up<T extends Component>(wanted: abstract new (...args: never[]) => T): T | undefined {
    let holder = this.__holder;
    while (holder && !(holder instanceof wanted)) holder = holder.__holder;
    return holder as T | undefined;
  }

  /** Destroys the component with everything in it. Later calls do nothing. */
  destroy(): void {
    if (this.#floating?.isOpen) this.hide();
    if (this.isDestroyed || this.parent?.holdsBack(this as unknown as Component)) return;
    this.parent?.beforeItemLeaves(this as unknown as Component);
    this.fire("destroy", this);
    this.isDestroyed = true;
    this.#floating?.hide();
    this.parent?.remove(this as unknown as Component, false);
    this.#observer?.disconnect();
    for (const plugin of this.getPlugins()) plugin.destroy?.();
    this.#lifetime.abort();
    this.element.remove();
    forget(this, this.getId()!);
    this.__forgetListeners();
  }
}

function lengthText(length: Length | null): string {
  if (length === null || length === "") return "";
  return typeof length === "number" || /^\d+$/.test(length) ? `${length}px` : length;
}

/** Accepts one length for all sides, or one for each side in the order of CSS. */
function sidesText(sides: Length): string {
  return String(sides).split(" ").map(lengthText).join(" ");
}
