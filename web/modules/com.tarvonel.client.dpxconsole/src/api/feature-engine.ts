import { Event } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { Application } from "../impl/application.ts";
import type { StateRequest } from "../impl/messages.ts";
import { connectWithView } from "../utils/connect-requests.ts";
import { AbstractDeliveryEngine, type Callback, type EngineOptions } from "./abstract-delivery-engine.ts";
import type { AbstractSync } from "./abstract-sync.ts";
import type { EngineEventBus, EngineEventBusClass } from "./engine-event-bus.ts";
import type { Size } from "./follow-window.ts";

/** The engine's own screen. An office's own module may supply one for a feature, in place of the console's views. */
export interface EngineRoot {
  resize?(size: Size): void;
  destroy?(): void;
}

/**
 * An engine whose screens send their requests over its own bus. Each feature derives from it and adds the data that it keeps
 * between requests.
 */
export abstract class FeatureEngine extends AbstractDeliveryEngine {
  /** The named instance that makes the feature's screens. */
  protected abstract readonly viewName: string;
  protected abstract readonly busClass: EngineEventBusClass;
  protected options: EngineOptions = {};
  protected root?: EngineRoot;
  #eventBus?: EngineEventBus;
  #connecting?: Outcome<View>;
  #view?: View;

  /** Calls the handler before it returns, unless modules are still loading: callers may go on at once. */
  override initAsync({ handler, context }: Callback): PromiseLike<void> {
    this.#connecting ??= connectWithView(this.getEventBus(), this.viewName);
    return this.#connecting.then((view) => {
      this.#view = view;
      handler.call(context);
    });
  }

  /** The bus is created at the first call: listeners may bind to it before the engine is prepared. */
  getEventBus(): EngineEventBus {
    this.#eventBus ??= new this.busClass(this);
    return this.#eventBus;
  }

  triggerEvent(event: Event): void {
    this.getEventBus().triggerEvent(event);
  }

  override run(options: EngineOptions = {}): unknown {
    this.createRoot(options);
    return this.tellReady();
  }

  /** Creates the engine's own screen, if one is configured, and gives it the engine's data. */
  protected createRoot(options: EngineOptions, data: object = {}): void {
    this.options = options;
    const { consoleAppInstance } = options;
    this.root = this.#view?.createComponent("ROOTCONTAINER", { deliveryEngine: this, consoleAppInstance, ...data });
  }

  protected tellReady(): unknown {
    const { onReady } = this.options;
    return onReady?.handler.call(onReady.context ?? this);
  }

  reset(): unknown {
    this.root?.destroy?.();
    this.root = undefined;
    return this.run(this.options);
  }

  getRoot(): object | undefined {
    return this.root;
  }

  onResize(size: Size): void {
    this.root?.resize?.(size);
  }

  /** There is no list of all texts: screens ask for them one by one. */
  getAllTranslation(): null {
    return null;
  }

  changeApplicationState(state: StateRequest): void {
    this.application?.changeApplicationState(state);
  }

  /** Keeps purges and reminders from appearing while the technician edits something. */
  blockSyncPopUp(): void {
    this.#tellSynchronizer("EDITMODE_IN");
  }

  allowSyncPopUp(): void {
    this.#tellSynchronizer("EDITMODE_OUT");
  }

  #tellSynchronizer(event: string): void {
    const synchronizer: AbstractSync | undefined = this.application?.getSyncImpl();
    synchronizer?.triggerEvent(new Event(event, this, {}));
  }

  /** Tells the technician that something could not be read: an empty list would look as if there were no records. */
  protected tellFailure(message: string): undefined {
    this.application?.getApplicationQuickMessageHandler().showQuickMessage(message, 5000, "error");
  }

  protected get application(): Application | undefined {
    return KLOR.getCurrentApplication<Application>();
  }
}
