import type { EventDispatcher, EventHandler } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { BoxPanelOptions } from "#toolkit/shared/controls";
import { KLORCard } from "#toolkit/shared/navigation";
import type { DialogConfig } from "#toolkit/shared/popups";
import type { Accessors, Component, Defaults, ItemSettings } from "#toolkit/toolkit";
import type { AbstractDeliveryEngine } from "../api.ts";
import type { NavigationState } from "../utils.ts";
import type { ConcreteConsoleApp } from "./concrete-console-app.ts";
import { KeyboardPlace } from "./keyboard-place.ts";
import type { ShellApplication } from "./shell-application.ts";

export type ViewOptions = Record<string, unknown>;

/** The data that a closing view hands to the view that comes back. */
export interface RestoreData {
  data: unknown;
  viewId?: string;
  viewOptions: ViewOptions;
}

/** The view to open, with its menu entries. */
export interface Navigation extends NavigationState {
  /** The entries, or the name under which another view has shared them. */
  menuItems?: ItemSettings[] | string;
  /** Shares the entries under this name. */
  nameMenuItems?: string;
}

interface Membership {
  console: ConcreteConsoleApp;
  /** The feature's engine; an app may have none. */
  deliveryEngine?: AbstractDeliveryEngine;
  viewConfigId?: string;
  /** What the title bar's menu offers while this view is shown. */
  menuItems?: ItemSettings[];
}

export interface ViewSettings extends BoxPanelOptions, Partial<Membership> {
  /** The options that the view was opened with. Setting them again updates the view. */
  options?: ViewOptions;
}

/** A screen of the console. It builds itself in `ready`, once it has its options and its engine's data. */
export interface View<Settings extends ViewSettings = ViewSettings> extends Accessors<Membership> {
  readonly __settings: Settings;
}

export class View<Settings extends ViewSettings = ViewSettings> extends KLORCard<Settings> {
  static override readonly options: Defaults<View> = {
    ...KLORCard.options,
    width: "100%",
    console: undefined,
    deliveryEngine: undefined,
    viewConfigId: undefined,
    menuItems: undefined,
    options: undefined,
  };

  #unbind: (() => void)[] = [];
  #blocks = 0;
  #isBuilt = false;
  #isShown = false;
  #rootView?: View;
  #dialog?: Component;
  /** The name of the menu entries that another view shares with this one. */
  #sharedMenu?: string;
  readonly #keyboard = new KeyboardPlace(this, this.__lifetime);

  protected override __prepare(settings: Settings): Settings {
    return super.__prepare({ halign: "full", ...settings });
  }

  override initialize(): void {
    super.initialize();
    this.addCls("dpx-card");
    this.addCls(`widget-${(this.xtype ?? "dpx.card").replace(/\./g, "-")}-view`);
  }

  get console(): ConcreteConsoleApp {
    return this.getConsole();
  }

  get deliveryEngine(): AbstractDeliveryEngine | undefined {
    return this.getDeliveryEngine();
  }

  /** The engine, by the name that phones use. */
  get controller(): this["deliveryEngine"] {
    return this.deliveryEngine;
  }

  getController(): this["deliveryEngine"] {
    return this.deliveryEngine;
  }

  get __hasOptions(): boolean {
    return this.readOption("options") !== undefined;
  }

  getOptions(): ViewOptions {
    return (this.readOption("options") as ViewOptions | undefined) ?? {};
  }

  setOptions(options: ViewOptions): void {
    this.writeOption("options", options);
  }

  /** Called with the view's options, before it is built. */
  protected updateOptions(_options: ViewOptions): void {}

  getOption(key: string): unknown {
    return this.getOptions()[key];
  }

  /** The view stays covered until it is built. */
  __ready(): unknown {
    const building = this.ready() as PromiseLike<unknown> | undefined;
    if (building?.then) return Promise.resolve(building).then(() => this.#finish());
    this.#finish();
    return undefined;
  }

  #finish(): void {
    const isAwaited = this.#isShown && !this.#isBuilt;
    this.#isBuilt = true;
    if (isAwaited) this.onShow();
    this.unblockApplication();
  }

  /** A view that is shown before it is built is told so once it is built. */
  protected override __announce(isShown: boolean): void {
    this.#isShown = isShown;
    if (this.#isBuilt) super.__announce(isShown);
  }

  /**
   * Builds the screen. Runs again when the engine has loaded other data into the view. It may return a promise; if that fails,
   * the view is closed.
   */
  ready(): unknown {
    return undefined;
  }

  /** Called when the view is on screen again, with the data of the view that closed above it. */
  restore(_response?: RestoreData): void {}

  get __application(): ShellApplication {
    return KLOR.getCurrentApplication<ShellApplication>()!;
  }

  /**
   * Whether this is the current screen. It stops being so as soon as another one is opened, even before that is drawn. Work that
   * would close the screen asks this after each wait: on another one, the technician may be typing.
   */
  get __isCurrent(): boolean {
    return this.__application.getCurrentView() === (this as unknown as View);
  }

  /** Covers this view. Each block needs an unblock of its own. */
  blockApplication(): void {
    this.#blocks++;
    this.console.showSpinner(this);
  }

  /** Keeps the view covered until its own work has ended, even if other code uncovers it earlier. */
  override setMasked(mask: Parameters<Component["setMasked"]>[0]): void {
    if (mask || !this.isApplicationBlocked()) super.setMasked(mask);
  }

  isApplicationBlocked(): boolean {
    return this.#blocks > 0;
  }

  unblockApplication(): void {
    this.#blocks = Math.max(this.#blocks - 1, 0);
    if (this.#blocks > 0) return;
    this.console.hideSpinner(this);
    this.__takeKeyboard();
  }

  /** Returns the keyboard focus to the control that had it in this view. */
  __takeKeyboard(): void {
    if (KLOR.getClient().isLaptop()) this.#keyboard.take();
    // on other devices nobody types at once: the view is drawn first, since the browser lays it out to move the focus
    else requestAnimationFrame(() => setTimeout(() => this.#keyboard.take()));
  }

  /** The control that gets the keyboard focus first, for a view whose main control isn't its first one. */
  get __keyboardBeginning(): HTMLElement | undefined {
    return undefined;
  }

  get __titleElement(): HTMLElement | undefined {
    return this.__application?.getRoot()?.__titleElement;
  }

  /** Opens another view of the same console app. */
  changeView(navigation: Navigation): void {
    this.console.pushState({
      ...this.handleMenuItems(navigation),
      consoleInstanceId: this.console.getId(),
      app: this.console.getAppTypeId(),
    });
  }

  /** Opens a view of another console app. */
  changeConsoleApp(navigation: Navigation): void {
    if (!navigation.app) throw new Error("changeConsoleApp requires an app parameter");
    this.console.pushState(this.handleMenuItems(navigation));
  }

  /** Opens a view of the same app over this one, or on the whole screen if there is no room for dialogs. */
  showViewInDialog({ view: viewId, options = {} }: NavigationState): void {
    if (this.__application?.isNarrow) return void this.changeView({ view: viewId, options });
    const view = this.console.createView(viewId);
    view.#rootView = this as unknown as View;
    const isBuilt = this.console.build(view, () => {
      view.setOptions(options);
      return view.__ready();
    });
    if (!isBuilt) return;
    view.#dialog = KLOR.showDialog(view as unknown as Component, view.getDialogConfig());
  }

  getViewConfig(): string | undefined {
    return this.getViewConfigId();
  }

  getDialogConfig(): DialogConfig {
    return { hideOnMaskTap: true, maskTapHandler: () => this.done(undefined) };
  }

  /** Changes the title bar and the menu that belong to this view, even while another view is on screen. */
  setViewInfo(info: Navigation): void {
    const changes = this.handleMenuItems(info);
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    const state = states.findByField("viewInstanceId", this.getId());
    if (state && state === states.getState()) states.modifyState(changes);
    else if (state) Object.assign(state, changes);
  }

  /** Menu entries contain functions, so they stay with the view. The other settings belong to the state in the history. */
  handleMenuItems({ menuItems, nameMenuItems, ...state }: Navigation): NavigationState {
    if (menuItems !== undefined) {
      this.#sharedMenu = typeof menuItems === "string" ? menuItems : undefined;
      this.setMenuItems(typeof menuItems === "string" ? this.console.getMenuItems(menuItems) : menuItems);
    }
    if (nameMenuItems) this.console.registerMenuItems(nameMenuItems, this.getMenuItems() ?? []);
    return state;
  }

  /** Called when another view has changed the entries that it shares under this name. */
  __renewMenu(name: string): void {
    if (this.#sharedMenu === name) this.setViewInfo({ menuItems: name });
  }

  /** Listens until the view is destroyed. */
  bind<Context>(
    bus: EventDispatcher | undefined,
    event: string,
    handler: EventHandler<never, Context>,
    context?: Context,
  ): void {
    if (!bus) return;
    const bound = handler.bind(context as Context) as EventHandler;
    bus.bind(event, bound, this);
    this.#unbind.push(() => bus.unbind(event, bound));
  }

  /** Leaves the view without a result. Views in which input could be lost ask first. */
  cancel(): void {
    this.done();
  }

  /** Closes the view, which has finished, and hands its data to the view that comes back. */
  done(...data: [data?: unknown]): void {
    if (this.#dialog) {
      this.doneDialog(data[0]);
      return;
    }
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    const state = states.findByField("viewInstanceId", this.getId());
    if (!state) return;
    // another view is already on screen, and stays there: going back will skip this one
    if (state !== states.getState()) state.isFinished = true;
    else {
      if (data.length > 0) this.__application.leaveFor(this.#restoreData(data[0]));
      states.back();
    }
  }

  #restoreData(data: unknown): RestoreData {
    return { data, viewId: this.getViewConfigId(), viewOptions: this.getOptions() };
  }

  /** The view that opened this one as a dialog. */
  get __opener(): View | undefined {
    return this.#rootView;
  }

  doneDialog(data?: unknown): void {
    const { console } = this;
    const [rootView, restored] = [this.#rootView, this.#restoreData(data)];
    this.#rootView = undefined;
    console.__destroyView(this as unknown as View);
    if (!rootView || rootView.isDestroyed) return;
    if (data !== undefined && data !== null && !Number.isNaN(data)) rootView.restore(restored);
    rootView.fire("klor-unmasked", rootView);
  }

  /** Asks whether unsaved input may be given up. Returns nothing if there is none. */
  __askToGiveUp(): PromiseLike<boolean> | undefined {
    return undefined;
  }

  /** Returns true if the view has used the device's back key itself. */
  handleHardwareBack(): boolean {
    return false;
  }

  /** Also removes the view's dialog, even when a sync closes the whole app, and uncovers the view that opened it. */
  override destroy(): void {
    const opener = this.#rootView;
    this.#rootView = undefined;
    for (const unbind of this.#unbind.splice(0)) unbind();
    this.#dialog?.hide(); // while it still has the focus: only then does the focus return to where it was before
    super.destroy();
    this.#dialog?.destroy();
    if (opener && !opener.isDestroyed) opener.fire("klor-unmasked", opener);
  }
}
