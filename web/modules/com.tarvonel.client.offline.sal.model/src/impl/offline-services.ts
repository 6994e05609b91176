/** Services of the offline module. */
import { BaseObject, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { readFromSynchronousDBCache, writeToSynchronousDBCache } from "../utils/cache/synchronous-cache.ts";

/**
 * Reading and writing must use the same name; values stored under another one would no longer be
 * found.
 */
const STORAGE = "KLOR__DB__Cache";

/** Tells screens what happens to the files of records. The events carry {`request`: {`recordId`}}. */
export class AttachmentNotificationService extends EventDispatcher {}

/** Small values that outlive the page and are read without waiting. */
export class StorageProvider extends BaseObject {
  get<Value>(key: string): Value | undefined {
    return readFromSynchronousDBCache<Value>(STORAGE, key);
  }

  set(key: string, value: unknown): void {
    writeToSynchronousDBCache(STORAGE, key, value);
  }

  clear(): void {}

  getStorageObject(): undefined {
    return undefined;
  }
}

export interface ServiceManagerParameters {
  type?: string;
  endPoint?: string;
  nameSpace?: string | null;
}

/** Takes the place of a server's service, for operations that ask for one and can do without. */
export class Placeholder extends BaseObject {
  /**
   * The callback runs during this call, whatever the event's name, so whoever binds must have
   * everything ready that the callback uses. The fixed text lets a caller go on that would
   * otherwise wait for a server.
   */
  bind(_event: string, callback: (event: { data: string }) => void, context?: unknown): void {
    callback.call(context, { data: "Not implemented" });
  }

  /**
   * Sends nothing and reports nothing; the only answer a caller gets is the one from `bind`.
   */
  callMethodAsync(): void {}
}

export class RestServiceManager extends BaseObject {
  constructor(readonly params: ServiceManagerParameters) {
    super();
  }

  createService(): Placeholder {
    return new Placeholder();
  }
}

/**
 * Differs from its parent in its class alone; its services are placeholders too.
 */
export class SoapServiceManager extends RestServiceManager {}

export class ServiceManagerFactory extends BaseObject {
  /**
   * Only the exact type "SOAP" gives a SOAP manager. No parameters, null or any other type give a
   * REST one.
   */
  createServiceManager(params?: ServiceManagerParameters | null): RestServiceManager {
    const client = KLOR.getClient();
    // The client's version and session id come after the spread, so they win over parameters of
    // the same name. Spreading null or undefined adds nothing.
    const known = {
      ...params,
      klorServiceVersion: client.getApplicationParameter("klor-api-version"),
      sessionId: client.getApplicationParameter("session-id"),
    };
    return params?.type === "SOAP" ? new SoapServiceManager(known) : new RestServiceManager(known);
  }
}

/**
 * These are types only; nothing is registered here at run time.
 */
declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.attachmentnotifications": AttachmentNotificationService;
    "com.tarvonel.client.offline.sal.service.factory": ServiceManagerFactory;
  }
}

/**
 * Puts the classes under the package's name, so that they can be created by their full name as a
 * text. Renaming one here breaks such callers without a type error.
 */
const impl = KLOR.Package("com.tarvonel.client.offline.sal.model.impl");
impl.Class("AttachmentNotificationService", AttachmentNotificationService);
impl.Class("StorageProvider", StorageProvider);
impl.Class("Placeholder", Placeholder);
impl.Class("RestServiceManager", RestServiceManager);
impl.Class("SoapServiceManager", SoapServiceManager);
impl.Class("ServiceManagerFactory", ServiceManagerFactory);
