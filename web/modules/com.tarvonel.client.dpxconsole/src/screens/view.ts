import type { EventDispatcher, EventHandler } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { BoxPanelOptions } from "#toolkit/shared/controls";
import { KLORCard } from "#toolkit/shared/navigation";
import type { DialogConfig } from "#toolkit/shared/popups";
import type { Accessors, Component, ItemSettings } from "#toolkit/toolkit";
import type { AbstractDeliveryEngine } from "../api.ts";
import type { NavigationState } from "../utils.ts";
import type { ConcreteConsoleApp } from "./concrete-console-app.ts";
import { KeyboardPlace } from "./keyboard-place.ts";
import type { ShellApplication } from "./shell-application.ts";

export type ViewOptions = Record<string, unknown>;

/** What a view that closes hands to the one that comes back. */
export interface RestoreData {
  data: unknown;
  viewId?: string;
  viewOptions: ViewOptions;
}

/** Where to go, and which menu entries come along. */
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
  /** What the view was opened with. Whoever sets them again has the view take them over. */
  options?: ViewOptions;
}

/** A screen of the console. It builds itself in `ready`, once its options and its engine's data are there. */
export interface View<Settings extends ViewSettings = ViewSettings> extends Accessors<Membership> {
  readonly settings: Settings;
}

export class View<Settings extends ViewSettings = ViewSettings> extends KLORCard<Settings> {
  static override readonly options: ViewSettings & Record<string, unknown> = {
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
  /** The name of the entries that another view shares with this one. */
  #sharedMenu?: string;
  readonly #keyboard = new KeyboardPlace(this, this.lifetime);

  protected override prepare(settings: Settings): Settings {
    return super.prepare({ halign: "full", ...settings });
  }

  protected override initialize(): void {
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

  get hasOptions(): boolean {
    return this.readOption("options") !== undefined;
  }

  getOptions(): ViewOptions {
    return (this.readOption("options") as ViewOptions | undefined) ?? {};
  }

  setOptions(options: ViewOptions): void {
    this.writeOption("options", options);
  }

  /** Called with what the view was opened with, before it is built. */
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

  /** A view that comes on screen before it is built hears of it afterwards. */
  protected override announce(isShown: boolean): void {
    this.#isShown = isShown;
    if (this.#isBuilt) super.announce(isShown);
  }

  /**
   * Builds the screen. Runs again when the engine has loaded something else into the view. It may return a promise; if that fails,
   * the view is left.
   */
  ready(): unknown {
    return undefined;
  }

  /** The view is on screen again, with what the view above it has left. */
  restore(_response?: RestoreData): void {}

  get application(): ShellApplication {
    return KLOR.getCurrentApplication<ShellApplication>()!;
  }

  /** Whether this is the open screen. It is no longer as soon as another one is being opened, before that is drawn. */
  get isCurrent(): boolean {
    return this.application.getCurrentView() === (this as unknown as View);
  }

  /** Covers this view. Each block needs an unblock of its own. */
  blockApplication(): void {
    this.#blocks++;
    this.console.showSpinner(this);
  }

  /** Other code may uncover the view before the view's own work has ended: then the cover stays. */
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
    this.takeKeyboard();
  }

  /** Whoever works without a mouse goes on where they were in this view. */
  takeKeyboard(): void {
    this.#keyboard.take();
  }

  /** The control with which the keyboard begins, for a view whose main control isn't its first one. */
  get keyboardBeginning(): HTMLElement | undefined {
    return undefined;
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

  /** Opens a view of the same app over this one; where there is no room beside it, the view takes the whole screen. */
  showViewInDialog({ view: viewId, options = {} }: NavigationState): void {
    if (this.application?.isNarrow) return void this.changeView({ view: viewId, options });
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

  /** Changes the title bar and the menu that belong to this view; it may be another one that is shown. */
  setViewInfo(info: Navigation): void {
    const changes = this.handleMenuItems(info);
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    const state = states.findByField("viewInstanceId", this.getId());
    if (state && state === states.getState()) states.modifyState(changes);
    else if (state) Object.assign(state, changes);
  }

  /** Menu entries carry functions and stay with the view; the rest is navigation. */
  protected handleMenuItems({ menuItems, nameMenuItems, ...state }: Navigation): NavigationState {
    if (menuItems !== undefined) {
      this.#sharedMenu = typeof menuItems === "string" ? menuItems : undefined;
      this.setMenuItems(typeof menuItems === "string" ? this.console.getMenuItems(menuItems) : menuItems);
      if (nameMenuItems) this.console.registerMenuItems(nameMenuItems, this.getMenuItems() ?? []);
    }
    return state;
  }

  /** Another view shares other entries now. */
  renewMenu(name: string): void {
    if (this.#sharedMenu === name) this.setViewInfo({ menuItems: name });
  }

  /** Listens until the view is gone. */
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

  /** Leaves the view without an outcome. One in which something can be lost asks first. */
  cancel(): void {
    this.done();
  }

  /** The view has finished; what it passes on reaches the view that comes back. */
  done(...data: [data?: unknown]): void {
    if (this.#dialog) {
      this.doneDialog(data[0]);
      return;
    }
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    const state = states.findByField("viewInstanceId", this.getId());
    if (!state) return;
    // another view is on screen by now, and stays: going back will skip this one
    if (state !== states.getState()) state.isFinished = true;
    else {
      if (data.length > 0) this.application.leaveFor(this.#restoreData(data[0]));
      states.back();
    }
  }

  #restoreData(data: unknown): RestoreData {
    return { data, viewId: this.getViewConfigId(), viewOptions: this.getOptions() };
  }

  /** The view over which this one stands as a dialog. */
  get opener(): View | undefined {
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

  /** Where something was typed that isn't saved: asks whether the view can go all the same. */
  askToGiveUp(): PromiseLike<boolean> | undefined {
    return undefined;
  }

  /** True when the view has used the device's back key itself. */
  handleHardwareBack(): boolean {
    return false;
  }

  /** The view takes its dialog away with it, also when a sync closes the whole app, and uncovers the view that opened it. */
  override destroy(): void {
    const opener = this.#rootView;
    this.#rootView = undefined;
    for (const unbind of this.#unbind.splice(0)) unbind();
    this.#dialog?.hide(); // while the focus is still in it: only then it goes back to where it came from
    super.destroy();
    this.#dialog?.destroy();
    if (opener && !opener.isDestroyed) opener.fire("klor-unmasked", opener);
  }
}
