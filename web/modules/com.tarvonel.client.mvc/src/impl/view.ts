import type { Event, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { AbstractNamedInstance, type InstanceConfiguration } from "#modules/com.tarvonel.client.runtime/src/api";

interface ComponentMapping {
  "component-id": string;
  "class-name": string;
}

/** Creates the screen that is configured under a component id. Its class depends on the modules that the page loads. */
export class View extends AbstractNamedInstance<ComponentMapping, { eventBus?: EventDispatcher }> {
  readonly #components = new Map<string, string>();
  #name = "";
  #eventBus?: EventDispatcher;

  override initialize(
    name: string,
    configurations: readonly InstanceConfiguration<ComponentMapping>[],
    params?: { eventBus?: EventDispatcher },
  ): void {
    this.#name = name;
    this.#eventBus = params?.eventBus;
    for (const component of configurations.flatMap(({ data }) => data)) {
      this.#components.set(component["component-id"], component["class-name"]);
    }
  }

  /** Creates a screen, which gets this view as its parameter `__view`. Returns nothing if the page has no such screen. */
  createComponent<Screen extends object>(id: string, params: Record<string, unknown> = {}): Screen | undefined {
    const className = this.#components.get(id);
    const isThere = className && (KLOR.getCreateHelper(className) || KLOR.getClass(className, true));
    if (!isThere) return undefined;
    params["__view"] = this;
    try {
      return KLOR.create<Screen>(className, params);
    } catch (error) {
      KLOR.getLoggingService().getLogger(`MVC-VIEW(${this.#name})`).error(`Error creating ${id}: ${error}`);
      throw error;
    }
  }

  /** Fires on the engine's bus, so that screens can ask without knowing the engine. */
  triggerEvent(event: Event): void {
    this.#eventBus?.triggerEvent(event);
  }
}

KLOR.Package("com.tarvonel.client.mvc.impl").Class("View", View);
