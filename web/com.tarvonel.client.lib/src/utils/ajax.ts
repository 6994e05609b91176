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
  /** "GET" if missing. */
  method?: string;
  /** Another name for `method`, which older scripts use. */
  type?: string;
  /** A text is sent unchanged. The members of an object become query parameters of a GET, otherwise form data. */
  data?: string | Record<string, unknown> | XMLHttpRequestBodyInit | null;
  /** If false, the data are sent as they are, for example a file. */
  processData?: boolean;
  /** How to read the answer; if missing, the server's content type decides. */
  dataType?: "json" | "text" | "xml";
  /** False leaves it to the web view. */
  contentType?: string | false;
  headers?: Record<string, string>;
  /** If false, the page is blocked until the answer arrives. */
  async?: boolean;
  /** If false, the cache is never used. */
  cache?: boolean;
  /** Milliseconds. */
  timeout?: number;
  /** Called while headers can still be added. If it returns false, the request isn't sent. */
  beforeSend?: (request: XMLHttpRequest, options: AjaxOptions) => unknown;
  /** Called like `done`. */
  success?: Callback;
  /** Called like `fail`. */
  error?: Reaction;
  /** Called after all other callbacks, with the request and its status. */
  complete?: (request: XMLHttpRequest, status: string) => void;
  /** The value of `this` in all callbacks. */
  context?: unknown;
}

/** A synchronous caller can read the answer directly: `ajax({ url, async: false }).responseText`. */
export type AjaxRequest<T> = Outcome<T> & Pick<XMLHttpRequest, "responseText" | "status" | "abort">;

/** What a class has to offer to replace the web view's XMLHttpRequest. */
type OtherRequest = Pick<XMLHttpRequest, "status" | "statusText" | "responseText" | "timeout"> & {
  onload?: () => void;
  onerror?: () => void;
  ontimeout?: () => void;
  open(method: string, url: string): void;
  setRequestHeader(name: string, value: string): void;
  getResponseHeader(name: string): string | null;
  send(data?: XMLHttpRequestBodyInit): void;
};

let DistantRequest: (new () => OtherRequest) | undefined;

/**
 * Sets the class for requests to the org and other servers, which refuse requests from pages that aren't theirs. Devices that
 * have another way there set it.
 */
export function setDistantRequestClass(Request: new () => OtherRequest): void {
  DistantRequest = Request;
}

function requestFor({ url, async = true }: AjaxOptions): XMLHttpRequest {
  if (!DistantRequest || !isDistant(url)) return new XMLHttpRequest();
  if (async) return new DistantRequest() as unknown as XMLHttpRequest;
  // only the web view's own requests can block the page, and the container lets them read the org's data API
  const log = KLOR.getLoggingService().getLogger();
  if (!url.startsWith("/services/data/")) log.error(`${url} can't be asked with "async: false"`);
  return new XMLHttpRequest();
}

function isDistant(url: string): boolean {
  if (url.startsWith("/services/")) return true;
  return /^https?:/i.test(url) && URL.canParse(url) && new URL(url).origin !== location.origin;
}

/**
 * Sends a request with the web view's XMLHttpRequest, or with the device's class for other servers. `done` gets (data, status,
 * request) and `fail` gets (request, status, error); the status of a failure is "error", "timeout", "parsererror",
 * "abort" or "canceled".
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
    // when a page is opened from a file, the files beside it arrive without a status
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
    if (body !== undefined && contentType !== false) {
      request.setRequestHeader("Content-Type", contentType ?? "application/x-www-form-urlencoded; charset=UTF-8");
    }
    if (options.cache === false) request.setRequestHeader("Cache-Control", "no-cache");
    for (const [name, value] of Object.entries(options.headers ?? {})) request.setRequestHeader(name, value);
    if (options.beforeSend?.call(context ?? options, request, options) === false) fail("canceled", "canceled");
    else request.send(body);
  } catch (error) {
    fail("error", error); // a wrong address or header, or a failed synchronous request
  }
  return Object.defineProperties(answer.promise(), {
    responseText: { get: () => request.responseText },
    status: { get: () => request.status },
    abort: {
      value: () => {
        request.abort?.(); // the device's class has none: its answer is ignored
        fail("abort", "abort");
      },
    },
  }) as AjaxRequest<T>;
}

function placeData(
  type: string,
  { url, data, processData }: AjaxOptions,
): { url: string; body?: XMLHttpRequestBodyInit } {
  if (processData === false && data) return { url, body: data as XMLHttpRequestBodyInit };
  const text = data && typeof data === "object" ? String(new URLSearchParams(pairsOf(data))) : data;
  if (type !== "GET" && type !== "HEAD") return { url, body: text ?? "" };
  return { url: withParameters(url, text ?? "") };
}

/** Names nested values by their path: "ids[]" for each item of a list, "place[city]" for a member. */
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
