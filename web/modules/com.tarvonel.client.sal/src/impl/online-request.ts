/*
 * Sends requests through KLOR.ajax and reports their outcome as events. callAsync collects
 * headers, address and body, then passes the answer to _callAsyncSuccess or the failure to
 * _callAsyncError, which fire the event. Subclasses change single steps by overriding them, as
 * ApexRestRequest does with the address. Both classes are registered in the package at the end.
 */
import { Event, EventDispatcher } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import { RPRuntimeMode } from "./runtime-mode.ts";

export interface RequestOptions {
  sessionId?: string;
  apiVersion?: string;
  endPoint?: string;
}

export interface CallParameters {
  url?: string;
  /** The method's name, for services whose methods are called by name. */
  methodName?: string;
  method?: string;
  data?: string | object | null;
  headers?: Record<string, string>;
  async?: boolean;
  responseType?: "json" | "text" | "xml";
  contentType?: string;
}

/** A request that the web view sends. Fires "REQUEST_COMPLETED" with the answer, or "REQUEST_ERROR" with {`xhr`}. */
export class RestRequest extends EventDispatcher {
  constructor(readonly _options: RequestOptions = {}) {
    super();
  }

  callAsync(call: CallParameters = {}): Outcome {
    const { responseType = "json", contentType = "application/json", async = true } = call;
    // An empty method counts as GET, too. Upper case matters because bodyOf compares with "GET".
    const method = (call.method || "GET").toUpperCase();
    // A copy, so that the token doesn't end up in the caller's own object.
    const headers = { ...call.headers };
    this._appendAuthToken(headers);
    const url = this._getUrl(call.url);
    // Comes after the token, so an override sees that header and can still change it. The method
    // and the address are already fixed here.
    this._adjustEndpoint(headers, call);
    return KLOR.ajax({
      type: method,
      url,
      data: bodyOf(method, call.data),
      dataType: responseType,
      contentType,
      headers,
      async,
    })
      .done((data, status) => {
        // Only JSON goes through toObject; text and XML reach the listeners as they came.
        this._callAsyncSuccess(responseType === "json" ? KLOR.toObject(data) : data, status);
      })
      .fail((xhr: XMLHttpRequest, status: string, error: unknown) => this._callAsyncError(xhr, status, error));
  }

  _appendAuthToken(headers: Record<string, string>): void {
    // Without a session the header is left out rather than sent empty.
    if (this._options.sessionId) headers["Authorization"] = `OAuth ${this._options.sessionId}`;
  }

  /** The address of a path below the REST data API. */
  _getUrl(url = ""): string {
    return new RPRuntimeMode().getUrl(url, this._options.apiVersion || "v24.0");
  }

  /** Overridden for servers that accept requests at another address. */
  _adjustEndpoint(_headers: Record<string, string>, _call: CallParameters): void {}

  _callAsyncSuccess(data: unknown, _status: unknown): void {
    this.triggerEvent(new Event("REQUEST_COMPLETED", this, data));
  }

  _callAsyncError(xhr: XMLHttpRequest, status: string, error: unknown): void {
    this.triggerEvent(new Event("REQUEST_ERROR", this, { xhr, status, error }));
  }
}

/** Calls a REST service of the managed package. */
export class ApexRestRequest extends RestRequest {
  override _getUrl(url = ""): string {
    // The namespace is read at each call, so it can be set after this class is loaded. With
    // "ZAVAZ", the path "x" becomes /services/apexrest/ZAVAZ/klor/x.
    return `/services/apexrest/${KLOR.OrgNamespace}/klor/${url}`;
  }
}

function bodyOf(method: string, data?: string | object | null): string {
  // A text is passed on unchanged even for a GET, so the caller has to encode it.
  if (!data || typeof data === "string") return data || "";
  const text = JSON.stringify(data);
  return method === "GET" ? `getParams=${encodeURIComponent(text)}` : text;
}

const impl = KLOR.Package("com.tarvonel.client.sal.impl");
impl.Class("RestRequest", RestRequest);
impl.Class("ApexRestRequest", ApexRestRequest);
