import { KLOR } from "#lib/utils";
import type { ItemSettings } from "#toolkit/toolkit";
import { AbstractConsoleApp, type AbstractDeliveryEngine, type ConsoleAppParameters } from "../api.ts";
import type { NavigationState } from "../utils.ts";
import type { ShellApplication } from "./shell-application.ts";
import type { View, ViewOptions } from "./view.ts";

type Engine = AbstractDeliveryEngine & { notifyDataChange?(data: unknown): void };

/** A console app with screens: it holds the feature's engine, and the open views. */
export class ConcreteConsoleApp extends AbstractConsoleApp {
  readonly #views = new Map<string, View>();
  readonly #menuItems = new Map<string, ItemSettings[]>();
  readonly #controller?: Engine;
  /** "ready" from the beginning if there is no engine to wait for. */
  #phase: "starting" | "ready" | "closed" = "ready";

  constructor(parameters: ConsoleAppParameters) {
    super(parameters);
    const className = parameters.appConfig.controller?.["class-name"];
    if (!className) return;
    const controller = KLOR.create<Engine>(className, this);
    this.#controller = controller;
    this.#phase = "starting";
    void this.#guard(() => controller.initAsync({ handler: this.__onControllerInit, context: this }));
  }

  /**
   * Closes the app if its engine fails while it starts: the views would wait for ever. Later the app stays open, since the
   * technician may be working in it.
   */
  async #guard(work: () => unknown): Promise<void> {
    await undefined; // lets the constructor finish, and the view appear on screen
    if (this.#phase === "closed") return;
    try {
      await work();
    } catch (error) {
      this.#application.getLogger().error(`Failed to start ${this.getAppTypeId()}: ${error}`);
      if (this.#phase === "starting") this.#application.closeFailedApp(this);
    }
  }

  get #application(): ShellApplication {
    return this.__parent as ShellApplication;
  }

  getController(): AbstractDeliveryEngine | undefined {
    return this.#controller;
  }

  __onControllerInit(): void {
    const options = {
      ...this.__options,
      consoleAppInstance: this,
      onReady: { handler: this.__onControllerReady, context: this },
      requestClose: { handler: this.popState, context: this },
    };
    void this.#guard(() => this.#controller!.run(options));
  }

  /** Builds the views that were waiting for the engine. If one of them fails, the others are still built. */
  __onControllerReady(): void {
    if (this.#phase === "closed") return;
    this.#phase = "ready";
    for (const view of [...this.#views.values()]) {
      const isShown = this.#application.getCurrentView() === view;
      if (view.__hasOptions && !this.build(view, () => view.__ready()) && isShown) this.#application.leaveState();
    }
  }

  /**
   * Returns false if the view fails at once. Whenever it fails, it is destroyed and the technician is told; if it fails later
   * while on screen, the console also goes back.
   */
  build(view: View, work: () => unknown): boolean {
    const fail = (error: unknown) => {
      const logger = this.#application.isNarrow
        ? KLOR.getLoggingService().getLogger("phone.console")
        : this.#application.getLogger();
      logger.error(`Failed to load View: ${error}`);
      this.#application.tellNotOpened();
      this.__destroyView(view);
    };
    try {
      const building = work();
      if (building instanceof Promise) {
        building.catch((error) => {
          if (view.isDestroyed) return;
          const isShown = this.#application.getCurrentView() === view;
          fail(error);
          if (isShown) this.#application.leaveState();
        });
      }
      return true;
    } catch (error) {
      fail(error);
      return false;
    }
  }

  getView(viewInstanceId?: string): View | undefined {
    return viewInstanceId === undefined ? undefined : this.#views.get(viewInstanceId);
  }

  createView(wanted?: string | null): View {
    const viewId = wanted || this.__getDefaultViewName();
    const config = this.__appConfig.views?.find(({ id }) => id === viewId);
    if (!config) throw new Error(`${this.getAppTypeId()} does not have a view named ${viewId}`);
    const settings = { console: this, deliveryEngine: this.#controller, viewConfigId: viewId };
    const view = KLOR.create<View>(config["class-name"], settings);
    this.#views.set(view.getId()!, view);
    view.blockApplication();
    return view;
  }

  __getDefaultViewName(): string | undefined {
    return this.__appConfig.views?.find((view) => view["default-view"])?.id;
  }

  /** Gives a new view its options. Returns false if the view could not be built; it is then destroyed. */
  setViewOptions(viewInstanceId: string, options: ViewOptions): boolean {
    const view = this.#views.get(viewInstanceId);
    if (!view || view.__hasOptions) return true;
    return this.build(view, () => {
      view.setOptions(options);
      return this.#phase === "starting" ? undefined : view.__ready();
    });
  }

  removeAllViews(): void {
    for (const view of [...this.#views.values()]) this.__destroyView(view);
  }

  pushState(state: NavigationState): void {
    this.#application.pushState(state);
  }

  /** Leaves the app with all its views. Does nothing if another app is already on screen. */
  popState(): void {
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    let steps = 0;
    while (states.getState(states.getIndex() - steps)?.consoleInstanceId === this.getId()) steps++;
    if (steps > 0) states.go(-steps);
  }

  showSpinner(target?: object): void {
    this.#application.showSpinner(target);
  }

  hideSpinner(target?: object): void {
    this.#application.hideSpinner(target);
  }

  /** Destroys the view, unless a state of the history still leads to it. */
  viewRemoved(viewInstanceId?: string): void {
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    if (!states.findByField("viewInstanceId", viewInstanceId)) this.__destroyView(this.getView(viewInstanceId));
  }

  __destroyView(view?: View): void {
    if (!view) return;
    this.#views.delete(view.getId()!);
    view.destroy();
  }

  /** Shares menu entries among several views of the app. */
  registerMenuItems(name: string, items: ItemSettings[]): void {
    this.#menuItems.set(name, items);
    for (const view of this.#views.values()) view.__renewMenu(name);
  }

  getMenuItems(name: string): ItemSettings[] | undefined {
    return this.#menuItems.get(name);
  }

  notifyDataChange(data: unknown): void {
    this.#controller?.notifyDataChange?.(data);
  }

  override destroy(): void {
    this.#phase = "closed";
    this.removeAllViews();
    this.#controller?.destroy();
    super.destroy();
  }
}
