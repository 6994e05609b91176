import { type Callback, Deferred, type Outcome, type Reaction } from "#lib/utils/deferred";
import { readJson } from "#lib/utils/json-reader";
import { KLOR } from "#lib/utils/klor";
import { withParameters } from "#lib/utils/with-parameters";

declare module "#lib/utils/klor" {
  interface Klor {
    ajax: typeof ajax;
  }
}

export interface AjaxOptions {
  url: string;
  /** "GET" if nothing is said. */
  method?: string;
  /** The method under its older name. */
  type?: string;
  /** Text is sent as it is; members become query parameters of a GET, and form data of anything else. */
  data?: string | Record<string, unknown> | null;
  /** How the answer is read; if nothing is said, as the server declares it. */
  dataType?: "json" | "text" | "xml";
  contentType?: string;
  headers?: Record<string, string>;
  /** False holds up the page until the answer is there. */
  async?: boolean;
  /** False asks the server in every case. */
  cache?: boolean;
  /** Milliseconds. */
  timeout?: number;
  /** Called when the request can still take headers; false keeps it back. */
  beforeSend?: (request: XMLHttpRequest, options: AjaxOptions) => unknown;
  /** Called like `done`. */
  success?: Callback;
  /** Called like `fail`. */
  error?: Reaction;
  /** Called after those, with the request and its status. */
  complete?: (request: XMLHttpRequest, status: string) => void;
  /** What `this` is in all callbacks. */
  context?: unknown;
}

/** A request that holds up the page also offers its answer directly: `ajax({ url, async: false }).responseText`. */
export type AjaxRequest<T> = Outcome<T> & Pick<XMLHttpRequest, "responseText" | "status">;

/** What a class must offer that sends requests in place of the web view's XMLHttpRequest. */
type OtherRequest = Pick<XMLHttpRequest, "status" | "statusText" | "responseText" | "timeout"> & {
  onload?: () => void;
  onerror?: () => void;
  ontimeout?: () => void;
  open(method: string, url: string): void;
  setRequestHeader(name: string, value: string): void;
  getResponseHeader(name: string): string | null;
  send(data?: string): void;
};

let OrgRequest: (new () => OtherRequest) | undefined;

/** The org refuses requests from pages of other servers. A device that can reach it by another way sets that here. */
export function setOrgRequestClass(Request: new () => OtherRequest): void {
  OrgRequest = Request;
}

function requestFor({ url, async = true }: AjaxOptions): XMLHttpRequest {
  const isForOrg = url.startsWith("/services/");
  // only the web view itself can hold up the page
  return OrgRequest && isForOrg && async ? (new OrgRequest() as unknown as XMLHttpRequest) : new XMLHttpRequest();
}

/**
 * Sends a request as the web view itself does. `done` hears (data, status, request) and `fail` hears (request, status, error);
 * the status of a failure is "error", "timeout", "parsererror" or "canceled".
 */
function ajax<T = unknown>(options: AjaxOptions): AjaxRequest<T> {
  const { dataType, contentType, async = true, timeout = 0, context, complete } = options;
  const type = (options.method ?? options.type ?? "GET").toUpperCase();
  const { url, body } = placeData(type, options);
  const answer = new Deferred<T>();
  if (options.success) answer.done(options.success);
  if (options.error) answer.fail(options.error);
  if (complete) answer.done(() => complete.call(context, request, "success")).fail(complete);
  const request = requestFor(options);
  const fail = (status: string, error: unknown) => {
    answer.rejectWith(context ?? answer, [request, status, error]);
  };

  request.onload = () => {
    const { status, statusText } = request;
    // a page that was opened as a file gets its neighbours without a status
    const isAnswer = (status >= 200 && status < 300) || status === 304 || (status === 0 && request.responseText !== "");
    if (!isAnswer) return fail("error", statusText);
    let data: unknown;
    try {
      data = read(request, dataType);
    } catch (error) {
      return fail("parsererror", error);
    }
    answer.resolveWith(context ?? answer, [data, "success", request]);
  };
  request.onerror = () => fail("error", "");
  request.ontimeout = () => fail("timeout", "timeout");

  try {
    request.open(type, url, async);
    if (async) request.timeout = timeout;
    if (body !== undefined) {
      request.setRequestHeader("Content-Type", contentType ?? "application/x-www-form-urlencoded; charset=UTF-8");
    }
    if (options.cache === false) request.setRequestHeader("Cache-Control", "no-cache");
    for (const [name, value] of Object.entries(options.headers ?? {})) request.setRequestHeader(name, value);
    if (options.beforeSend?.call(context ?? options, request, options) === false) fail("canceled", "canceled");
    else request.send(body);
  } catch (error) {
    fail("error", error); // a bad address or header, or a request that holds up the page
  }
  return Object.defineProperties(answer.promise(), {
    responseText: { get: () => request.responseText },
    status: { get: () => request.status },
  }) as AjaxRequest<T>;
}

function placeData(type: string, { url, data }: AjaxOptions): { url: string; body?: string } {
  const text = data && typeof data === "object" ? String(new URLSearchParams(pairsOf(data))) : data;
  if (type !== "GET" && type !== "HEAD") return { url, body: text ?? "" };
  return { url: withParameters(url, text ?? "") };
}

/** Nested values are named by their path: "ids[]" for each item of a list, "place[city]" for a member. */
function pairsOf(data: object, place?: string): [string, string][] {
  return Object.entries(data).flatMap(([key, value]) => {
    const isPlain = typeof value !== "object" || !value || value instanceof Date;
    const name = place === undefined ? key : `${place}[${isPlain && Array.isArray(data) ? "" : key}]`;
    return isPlain ? [[name, String(value ?? "")]] : pairsOf(value, name);
  });
}

function read(request: XMLHttpRequest, dataType: AjaxOptions["dataType"]): unknown {
  const kind = dataType ?? /json|xml/.exec(request.getResponseHeader("Content-Type") ?? "")?.[0];
  if (kind === "json") return readJson(request.responseText);
  if (kind === "xml") return KLOR.stringToXML(request.responseText);
  return request.responseText;
}

KLOR.ajax = ajax;
