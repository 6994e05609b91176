import { Event, EventDispatcher } from "#lib/api/event";
import { BaseObject } from "#lib/api/object";
import { KLOR, type Outcome } from "#lib/utils";

export interface ResourceOptions {
  url: string;
  responseType?: "json" | "text";
  /** Sent as query parameters. */
  data?: Record<string, unknown>;
  /** If false, the cache is never used. */
  cache?: boolean;
}

/** "LOAD_COMPLETE" with the data, or "LOAD_ERROR". */
export class ResourceLoaderEvent extends Event {}

/** Fetches one resource and fires an event on itself with the outcome. */
export class ResourceLoader extends EventDispatcher {
  loadAsync({ url, responseType, data, cache }: ResourceOptions): Outcome {
    return KLOR.ajax({ type: "GET", url, dataType: responseType, data, cache })
      .done((body) => this.triggerEvent(new ResourceLoaderEvent("LOAD_COMPLETE", this, body)))
      .fail(() => this.triggerEvent(new ResourceLoaderEvent("LOAD_ERROR", this)));
  }
}

export class ResourceLoaderService extends BaseObject {
  private static __instance?: ResourceLoaderService;

  constructor() {
    super();
    if (ResourceLoaderService.__instance) return ResourceLoaderService.__instance;
    ResourceLoaderService.__instance = this;
  }

  static getInstance(): ResourceLoaderService {
    return ResourceLoaderService.__instance ?? new ResourceLoaderService();
  }

  createResourceLoader(): ResourceLoader {
    return new ResourceLoader();
  }
}

const services = KLOR.Package("com.tarvonel.client.lib.services");
services.Class("ResourceLoaderEvent", ResourceLoaderEvent);
services.Class("ResourceLoader", ResourceLoader);
services.Class("ResourceLoaderService", ResourceLoaderService);
