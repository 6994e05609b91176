/*
 * Turns the configuration and a caller's parameters into objects that send requests to the server.
 * The factory picks a manager by type, the manager hands itself to each service it creates, and
 * the service reads end point and session from it. A call makes a new request object and returns
 * nothing: the outcome comes back as an event of the request, which the service fires again as its
 * own. Callers therefore bind to the service before they call.
 */
import { BaseObject, type Event, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { ApexRestRequest, type CallParameters, RestRequest } from "./online-request.ts";
import { WSSoapRequest } from "./soap-request.ts";

export interface ServiceParameters {
  type?: "SOAP" | "REST" | "APEXREST";
  endPoint?: string;
  nameSpace?: string | null;
  klorServiceVersion?: string;
  sessionId?: string;
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.sal.service.factory": ServiceManagerFactory;
  }
}

/** Creates services for one end point of the server. */
export class RestServiceManager extends BaseObject {
  constructor(readonly params: ServiceParameters = {}) {
    super();
  }

  createService(): ServiceRequest {
    return new ServiceRequest(this);
  }
}

export class SoapServiceManager extends RestServiceManager {
  override createService(): ServiceRequest {
    return new SoapServiceRequest(this);
  }
}

/** Sends requests to one service of the server, and fires their events as its own. */
export class ServiceRequest extends EventDispatcher {
  readonly apiVersion?: string;

  constructor(readonly _parent: RestServiceManager) {
    super();
    this.apiVersion = _parent.params.klorServiceVersion;
  }

  /** Calls a method of the managed package's service. */
  callMethodAsync(call: CallParameters): void {
    const { endPoint, sessionId } = this._parent.params;
    // Missing parts drop out, so the end point "Orders" and the method "close" without a url give
    // "Orders/close", with no slash left over.
    const url = [endPoint, call.methodName, call.url].filter(Boolean).join("/");
    // The order of the members matters: a call may replace POST by its own method, but the joined
    // url comes last and replaces the call's.
    this._send(new ApexRestRequest({ sessionId }), { method: "POST", ...call, url });
  }

  /** Calls the REST data API, for example "sobjects/Account/describe". */
  callApiAsync(call: CallParameters): void {
    const { apiVersion } = this;
    this._send(new RestRequest({ sessionId: this._parent.params.sessionId, apiVersion }), call);
  }

  _callMethodAsyncSuccess(event: Event): void {
    this.triggerEvent(event);
  }

  _callMethodAsyncError(event: Event): void {
    this.triggerEvent(event);
  }

  protected _send(request: RestRequest, call: CallParameters): void {
    // Both listeners are bound before the call, so that an outcome that comes at once isn't
    // missed.
    request.bind("REQUEST_COMPLETED", this._callMethodAsyncSuccess, this);
    request.bind("REQUEST_ERROR", this._callMethodAsyncError, this);
    request.callAsync(call);
  }
}

class SoapServiceRequest extends ServiceRequest {
  override callMethodAsync(call: CallParameters): void {
    const { endPoint, sessionId } = this._parent.params;
    this._send(new WSSoapRequest({ sessionId, endPoint }), call);
  }
}

export class ServiceManagerFactory extends BaseObject {
  createServiceManager(params?: ServiceParameters | null): RestServiceManager {
    const client = KLOR.getClient();
    // The configuration's version and session come after the caller's members and replace them,
    // even where the configuration has no value.
    const known = {
      ...params,
      klorServiceVersion: client.getApplicationParameter<string>("klor-api-version"),
      sessionId: client.getApplicationParameter<string>("session-id"),
    };
    // No parameters, no type, "REST" and "APEXREST" all lead to the REST manager.
    return params?.type === "SOAP" ? new SoapServiceManager(known) : new RestServiceManager(known);
  }
}

const impl = KLOR.Package("com.tarvonel.client.sal.impl");
impl.Class("RestServiceManager", RestServiceManager);
impl.Class("SoapServiceManager", SoapServiceManager);
impl.Class("ServiceRequest", ServiceRequest);
impl.Class("ServiceManagerFactory", ServiceManagerFactory);
