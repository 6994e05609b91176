/*
 * Ties the offline module to the client's events and looks after its caches during a sync. When a
 * sync of type INITIAL or CONFIG starts, the memory caches are reset; when it completes, the
 * remembered configuration is dropped from memory and from the database. Other syncs leave both
 * alone. The remaining methods announce a save and create services on request.
 */
import { Event, ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import { forgetConfiguration, resetAllJSCaches } from "../utils/cache/memory-cache.ts";
import { FORGET_CONFIGURATION } from "../utils/cache/table-cache.ts";
import { getConsole, getSyncManager } from "../utils/colleagues.ts";
import { execQuery } from "../utils/query.ts";
import { provideImages } from "./document-images.ts";
import type { Placeholder } from "./offline-services.ts";

interface ServiceRequestOptions {
  options?: { type?: string; endPoint?: string; namespace?: string | null };
  handler(service: Placeholder): void;
  context?: unknown;
}

/** Starts the offline data layer, and offers its operations a few services. */
export class Module extends ModuleActivator {
  static instance: Module;

  constructor() {
    super();
    // Lets other code reach the module without a reference; the latest one constructed counts.
    Module.instance = this;
    this._logger = KLOR.getLoggingService().getLogger("OFFLINE-SAL-MODEL");
  }

  override initialize(): void {
    KLOR.getClient().bind("DPXOPDOCDELIVERY.JSEE_CREATED", provideImages);
  }

  override afterInitialize(): void {
    const syncs = getSyncManager();
    // A function, so that the type is read when an event arrives and not when the handlers are
    // bound.
    const isNew = () => ["INITIAL", "CONFIG"].includes(syncs?.getSyncType() ?? "");
    syncs?.bind("SYNC_STARTED", () => isNew() && resetAllJSCaches());
    syncs?.bind("SYNC_COMPLETED", () => isNew() && this.#forgetOldConfiguration());
  }

  /** Tells the technician that a save is done. */
  checkResponseStatus(): void {
    // Without a text there is no message at all.
    const message = translatePage("TAG020", "Saved Succesfully");
    if (!message) return;
    const data = { request: { message, type: "KLOR_SUCCESS" }, responder: {} };
    getConsole()?.triggerEvent(new Event("DPXDELIVERY.NOTIFY_QUICK_MESSAGE", this, data));
  }

  createServiceRequest({ options, handler, context }: ServiceRequestOptions): void {
    const { type = "REST", endPoint = "DPXDeliveryServiceIntf", namespace } = options ?? {};
    KLOR.getClient().getServiceInstanceAsync("com.tarvonel.client.offline.sal.service.factory", {
      handler: (factory) => {
        // Only an explicit null leaves out the namespace. If the option is missing, the org's
        // namespace applies.
        const nameSpace = namespace === null ? undefined : KLOR.OrgNamespace;
        handler.call(context, factory!.createServiceManager({ type, endPoint, nameSpace }).createService());
      },
    });
  }

  #forgetOldConfiguration(): void {
    forgetConfiguration();
    // Not awaited: a failure is only logged, and memory has been cleared by then.
    execQuery({ query: FORGET_CONFIGURATION }).fail((reason) => this._logger?.error(reason));
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.impl").Class("Module", Module);
