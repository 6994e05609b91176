import type { HttpAnswer as NativeAnswer } from "#container/page/bridge-types";
import { verbOf } from "#container/verb";
import { Answer, type Callbacks } from "#lib/utils/answer";
import { credentials } from "./credentials.ts";
import { convertBaseDirectory } from "./file-paths.ts";
import { KLORPlugin, THREE_MINUTES } from "./general-plugin.ts";

export interface Header {
  Header: string;
  Value: string;
}

export interface HttpRequest extends Callbacks<[body: string, headers: Header[], status: number], [string, number]> {
  uri?: string;
  type?: string;
  data?: string;
  headers?: Header[];
  /** Milliseconds. */
  timeout?: number;
  /** Tells `onSuccess` of every answer, whatever its status. Code that awaits the answer always gets it. */
  responseErrorAsSuccess?: boolean;
}

export interface CrmRequest extends HttpRequest {
  /** Files go through the container, which keeps them out of the page's memory. */
  actionType?: string;
  fileName?: string;
  sourcePath?: string;
  parentId?: string;
}

/** A server's answer, whatever its status. */
export interface HttpAnswer {
  status: number;
  body: string;
  headers: Header[];
  /** Whether the server has redirected the request. A request that is redirected to another host loses its token. */
  isRedirected?: boolean;
}

/** The server could not be reached, or didn't answer in time. */
export class NoAnswer extends Error {}

let defaultTimeout = THREE_MINUTES;

export const HTTP = {
  setTimeout,
  sendRequest: telling(sendRequest),
  sendRequestNative: telling(sendRequestNative),
  setSalesforceRequest: telling(setSalesforceRequest),
};

/** Scripts pass callbacks in the request. */
function telling<Request extends HttpRequest>(send: (request: Request) => Promise<HttpAnswer>) {
  return (request: Request): Promise<HttpAnswer> => {
    const { responseErrorAsSuccess, onSuccess, onError } = request;
    const sending = send(request);
    if (!onSuccess && !onError) return sending;
    const heard = sending.then((answer) => {
      return answer.status < 400 || responseErrorAsSuccess ? answer : Promise.reject(answer);
    });
    Answer.of(heard).tell(
      { ...request, onError: onError ?? (() => {}) },
      ({ body, headers, status }) => [body, headers, status],
      (reason) => {
        const { message = "", body = message, status = 500 } = reason as Partial<HttpAnswer & Error>;
        return [body, status];
      },
    );
    return sending;
  };
}

function setTimeout(minutes: unknown): void {
  defaultTimeout = Number(minutes) > 0 ? Number(minutes) * 60_000 : THREE_MINUTES;
}

/**
 * Reads the page's own files directly, and sends all other requests through the container: a web view sends requests only to
 * servers that allow the page's origin, and the application has a different origin at each start.
 */
function sendRequest(request: HttpRequest): Promise<HttpAnswer> {
  return /^https?:/i.test(request.uri ?? "") ? sendRequestNative(request) : sendFromPage(request);
}

function sendFromPage({ uri = "/", type = "GET", data = "", headers = [], timeout = defaultTimeout }: HttpRequest) {
  return new Promise<HttpAnswer>((resolve, reject) => {
    const request = new XMLHttpRequest();
    const method = type.toUpperCase();
    request.open(method, uri);
    request.overrideMimeType("text/plain; charset=utf-8");
    request.timeout = timeout;
    for (const { Header, Value } of headers) request.setRequestHeader(Header, Value);
    for (const name of ["Cache-Control", "Pragma"]) request.setRequestHeader(name, "no-cache");
    request.onload = () => {
      const { status, responseText: body } = request;
      // pages opened from a file get neighbouring files without a status
      if (status > 0 || body !== "") resolve({ status: status || 200, body, headers: headersOf(request) });
      else reject(new NoAnswer("No answer"));
    };
    request.onerror = () => reject(new NoAnswer("No answer"));
    request.ontimeout = () => reject(new NoAnswer("Request Timeout"));
    request.send(method === "POST" && data ? data : undefined); // if given an empty text, the web view would add a content type
  });
}

/** Sends a request to the signed-in technician's org, with their access token. Other hosts never see the token. */
function setSalesforceRequest(request: CrmRequest): Promise<HttpAnswer> {
  const { instance_url, session_id } = credentials();
  if (!instance_url || !session_id) return Promise.reject(new NoAnswer("Nobody is signed in"));

  const { headers = [] } = request;
  const address = addressOf(request);
  const token = { Header: "Authorization", Value: `OAuth ${session_id}` };
  const prepared = {
    ...request,
    uri: address,
    type: verbFor(address, request),
    headers: isOurs(address)
      ? [...headers.filter(({ Header }) => !/^authorization$/i.test(Header)), token]
      : headers.filter(({ Value }) => !String(Value).includes(session_id)),
  };
  return sendRequestNative(prepared);
}

function addressOf({ uri = "" }: CrmRequest): string {
  return /^https?:/i.test(uri) ? uri : credentials().instance_url + uri;
}

/** Without a verb, a request reads from the data API, and posts elsewhere. */
function verbFor(address: string, { type, data }: CrmRequest): string {
  const path = isOurs(address) ? new URL(address).pathname : "";
  const verb = type || (path.startsWith("/services/data/") ? "GET" : "POST");
  return path ? verbOf(path, verb.toUpperCase(), data) : verb;
}

/** Whether the address is on the org's own scheme, host and port, or is exactly the technician's identity address. */
export function isOurs(address: string): boolean {
  const { instance_url, user_info_url } = credentials();
  return address === user_info_url || originOf(address) === originOf(instance_url);
}

/**
 * Asks whose token it is. The login server may redirect this request to the org. The token is lost on the way to another host,
 * so the org is then asked directly.
 */
export async function askIdentity(
  ask: (uri: string) => Promise<HttpAnswer>,
  identity: string,
  instance: string,
): Promise<HttpAnswer> {
  const answer = await ask(identity);
  return answer.isRedirected ? ask(instance + new URL(identity).pathname) : answer;
}

/** Whether the org no longer accepts the access token that came with the request. */
export function refusesToken({ status, body }: HttpAnswer): boolean {
  return status === 401 || (status === 403 && body === "Bad_OAuth_Token");
}

function originOf(address: string): string | undefined {
  return URL.canParse(address) ? new URL(address).origin : undefined;
}

async function sendRequestNative(request: CrmRequest): Promise<HttpAnswer> {
  const { uri: targetURL = "/", data = "", timeout = defaultTimeout, actionType, fileName = "" } = request;
  const type = (request.type || "GET").toUpperCase();
  const headers = (request.headers ?? []).filter(({ Header, Value }) => Header && Value);
  const call = { targetURL, headers, timeout };
  let answer: NativeAnswer;
  try {
    if (actionType === "download") {
      const target = fileName && convertBaseDirectory(fileName);
      answer = await KLORPlugin.executeDownload({ ...call, fileName: target });
    } else if (actionType === "upload") {
      const sourcePath = convertBaseDirectory(request.sourcePath ?? "");
      const upload = { ...call, fileName, sourcePath, parentId: request.parentId ?? "" };
      answer = await KLORPlugin.executeUpload(upload);
    } else {
      answer = await KLORPlugin.executeHttp({ ...call, type, postData: /^(GET|HEAD)$/.test(type) ? "" : data });
    }
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    if (actionType) throw new NoAnswer(`Request Exception. ${reason}`); // the device may have had no room for the file
    throw new NoAnswer(reason === "Request Timeout" ? reason : "No answer"); // screens recognise these texts
  }
  const received = Object.entries(answer.responseHeaders).map(([Header, Value]) => ({ Header, Value }));
  const { status, responseText: body, isRedirected } = answer;
  return { status, body, headers: received, isRedirected };
}

function headersOf(request: XMLHttpRequest): Header[] {
  const lines = request
    .getAllResponseHeaders()
    .trim()
    .split(/[\r\n]+/)
    .filter(Boolean);
  return lines.map((line) => {
    const colon = line.indexOf(":");
    return { Header: line.slice(0, colon), Value: line.slice(colon + 1).trim() };
  });
}
