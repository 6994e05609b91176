import type { HttpAnswer as NativeAnswer } from "#container/page/bridge-types";
import { credentials } from "./credentials.ts";
import { convertBaseDirectory } from "./file-paths.ts";
import { KLORPlugin } from "./general-plugin.ts";

export interface Header {
  Header: string;
  Value: string;
}

export interface HttpRequest {
  uri?: string;
  type?: string;
  data?: string;
  headers?: Header[];
  /** Milliseconds. */
  timeout?: number;
}

export interface CrmRequest extends HttpRequest {
  /** Files go through the container, which keeps them out of the page's memory. */
  actionType?: string;
  fileName?: string;
  sourcePath?: string;
  parentId?: string;
}

/** What a server answered, whatever the status. */
export interface HttpAnswer {
  status: number;
  body: string;
  headers: Header[];
  /** It comes from where the address has led, and a request loses its token on the way to another host. */
  isFromElsewhere?: boolean;
}

/** Nobody answered, or not in time. */
export class NoAnswer extends Error {}

const THREE_MINUTES = 180_000;
const SHORT_PATIENCE = 3000;
let defaultTimeout = THREE_MINUTES;

export const HTTP = { setTimeout, sendRequest, sendRequestNative, setSalesforceRequest };

function setTimeout(minutes: unknown): void {
  defaultTimeout = Number(minutes) > 0 ? Number(minutes) * 60_000 : THREE_MINUTES;
}

/** Sends a request from the page itself. */
function sendRequest({ uri = "/", type = "GET", data = "", headers = [], timeout = defaultTimeout }: HttpRequest) {
  return new Promise<HttpAnswer>((resolve, reject) => {
    const request = new XMLHttpRequest();
    const method = type.toUpperCase();
    request.open(method, uri);
    request.overrideMimeType("text/plain; charset=utf-8");
    request.timeout = timeout;
    const begun = performance.now();
    // on a slow line a long answer takes its time: only silence ends it
    request.onprogress = () => {
      request.timeout = performance.now() - begun + timeout;
    };
    for (const { Header, Value } of headers) request.setRequestHeader(Header, Value);
    for (const name of ["Cache-Control", "Pragma"]) request.setRequestHeader(name, "no-cache");
    request.onload = () => {
      const { status, responseText: body } = request;
      // a page that was opened as a file gets its neighbours without a status
      const isAnswer = status > 0 || (body !== "" && !/^\w+:/.test(uri));
      const isFromElsewhere = originOf(request.responseURL) !== originOf(uri);
      if (isAnswer) resolve({ status: status || 200, body, headers: headersOf(request), isFromElsewhere });
      else reject(new NoAnswer("No answer"));
    };
    request.onerror = () => reject(new NoAnswer("No answer"));
    request.ontimeout = () => reject(new NoAnswer("Request Timeout"));
    request.send(method === "POST" && data ? data : undefined); // the web view calls even an empty text plain text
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
    type: isRead(request) ? "GET" : (request.type ?? "POST"),
    headers: isOurs(address) ? [...headers.filter(({ Header }) => !/^authorization$/i.test(Header)), token] : headers,
  };
  return isForContainer(request) ? sendRequestNative(prepared) : sendRequest(prepared);
}

function addressOf({ uri = "" }: CrmRequest): string {
  return /^https?:/i.test(uri) ? uri : credentials().instance_url + uri;
}

/** Paths of the data API are read, unless something is posted that is no query. */
function isRead({ uri = "", type, data }: CrmRequest): boolean {
  if (!uri.startsWith("/services/data/")) return false;
  const isQuery = /\/query(All)?$/.test(uri.split("?")[0]!);
  return isQuery || !data || type?.toUpperCase() !== "POST";
}

/** The org's own scheme, host and port, or the technician's identity address as a whole. */
export function isOurs(address: string): boolean {
  const { instance_url, user_info_url } = credentials();
  return address === user_info_url || originOf(address) === originOf(instance_url);
}

/** Whether the org only names another address for what it is asked. */
export async function leadsElsewhere(request: CrmRequest): Promise<boolean> {
  const address = addressOf(request);
  if (!isOurs(address)) return false;
  const signal = AbortSignal.timeout(SHORT_PATIENCE);
  const answer = await fetch(address, { redirect: "manual", signal }).catch(() => undefined);
  return answer?.type === "opaqueredirect";
}

/**
 * Asks whose token it is. A login server may lead to the org itself for this. The token gets lost on the way to another host, or
 * the web view doesn't go there at all: then the org is asked at its own address.
 */
export async function askIdentity(
  ask: (uri: string) => Promise<HttpAnswer>,
  identity: string,
  instance: string,
): Promise<HttpAnswer> {
  const isSameHost = originOf(identity) === originOf(instance);
  const answer = await (isSameHost ? ask(identity) : ask(identity).catch(() => undefined));
  return answer && !answer.isFromElsewhere ? answer : ask(instance + new URL(identity).pathname);
}

/** The org no longer takes the access token that came with the request. */
export function refusesToken({ status, body }: HttpAnswer): boolean {
  return status === 401 || (status === 403 && body === "Bad_OAuth_Token");
}

function originOf(address: string): string | undefined {
  return URL.canParse(address) ? new URL(address).origin : undefined;
}

/** The web view can't receive the PDF that the org makes of an output document. */
function isForContainer(request: CrmRequest): boolean {
  const { actionType = "", uri = "", data = "" } = request;
  const isPdf = uri.includes("/klor/MobServiceIntf/DataSyncRequest") && data.includes('"eventName":"GENERATE_PDF"');
  return isPdf || mustArriveOnce(request) || actionType === "download" || actionType === "upload";
}

/**
 * When a connection breaks before the answer, the web view sends a request again by itself, once for each connection that it
 * has kept. What the data API creates or a customer's own service does would then be done as often. The org knows the
 * requests of a sync again.
 */
function mustArriveOnce(request: CrmRequest): boolean {
  const { uri = "", headers = [] } = request;
  const isSoap = headers.some(({ Header }) => Header === "SOAPAction"); // each org has its services at addresses of its own
  return isSoap || (uri.startsWith("/services/data/") && !isRead(request));
}

async function sendRequestNative(request: CrmRequest): Promise<HttpAnswer> {
  const {
    uri: targetURL = "/",
    type = "GET",
    data = "",
    timeout = defaultTimeout,
    actionType,
    fileName = "",
  } = request;
  const headers = (request.headers ?? []).filter(({ Header, Value }) => Header && Value);
  const call = { targetURL, headers, timeout };
  let answer: NativeAnswer;
  try {
    if (actionType === "download") {
      const target = fileName && convertBaseDirectory(fileName);
      answer = JSON.parse(await KLORPlugin.executeDownload({ ...call, fileName: target }));
    } else if (actionType === "upload") {
      const sourcePath = convertBaseDirectory(request.sourcePath ?? "");
      const upload = { ...call, fileName, sourcePath, parentId: request.parentId ?? "" };
      answer = JSON.parse(await KLORPlugin.executeUpload(upload));
    } else {
      answer = JSON.parse(await KLORPlugin.executeHttp({ ...call, type, postData: type === "POST" ? data : "" }));
    }
  } catch (error) {
    throw new NoAnswer(`Request Exception. ${error instanceof Error ? error.message : error}`);
  }
  const received = Object.entries(answer.responseHeaders).map(([Header, Value]) => ({ Header, Value }));
  return { status: answer.status, body: answer.responseText, headers: received };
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
