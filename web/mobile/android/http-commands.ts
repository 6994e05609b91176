import { ApiVersions } from "#container/api-versions";
import type { HttpResult } from "#modules/com.tarvonel.client.native.laptop/src/wire-replies";
import { credentials } from "./credentials.ts";
import type { Reply } from "./file.ts";
import { askIdentity, type CrmRequest, type Header, HTTP, type HttpAnswer, isOurs, refusesToken } from "./http.ts";
import { OAUTH, SESSION_ENDED } from "./sign-in.ts";

interface HttpParameters {
  Uri?: string;
  /** Null in requests without data. */
  RequestBody?: string | null;
  RequestMethod?: string;
  /** A list, as JSON. */
  HttpRequestHeaders?: string;
  SourceObject?: string;
  RecordId?: string;
  FileName?: string;
  IsTroubleshootDocumentDownload?: boolean;
  ParentId?: string;
  FilePath?: string;
}

type HttpReply = Reply | { Status: true; Answer: HttpResult };

const versions = new ApiVersions((uri) => HTTP.setSalesforceRequest({ uri }));
let isSigningOut = false;

/**
 * Sends a request to the org. If the org refuses the access token, the token is renewed and the request sent once more. If the
 * sign-in itself has been revoked, the technician is signed out, and the request gets no answer. While the technician is in the
 * middle of something, the request merely fails, and a later one will meet the same refusal.
 */
export async function executeHTTP(method: string, parameters: HttpParameters): Promise<HttpReply | undefined> {
  if (isSigningOut) return undefined;
  const request = requestOf(method.toLowerCase(), parameters);
  const { session_id: token } = credentials();
  try {
    if (request.actionType === "upload") await versions.prepare(request.uri!);
    const answer = await ask(request);
    if (answer.status !== 401 || !isForOrg(request)) return replyOf(answer, request);

    const renewed = await renewSession(token, answer.isRedirected);
    if (renewed === "revoked" && mayInterrupt()) return void (await signOutOnce());
    return replyOf(renewed === "renewed" ? await ask(request) : answer, request);
  } catch (error) {
    return { Status: false, Result: (error as Error).message };
  }
}

/** From here on, no request is answered, and nobody is told that the session is over. */
export function signOut(reason?: string): Promise<void> {
  isSigningOut = true;
  return OAUTH.signOut(reason);
}

function requestOf(actionType: string, parameters: HttpParameters): CrmRequest {
  const { Uri, RequestBody, RequestMethod, HttpRequestHeaders, FileName = "" } = parameters;
  const headers = JSON.parse(HttpRequestHeaders || "[]") as Header[];
  if (actionType === "download") {
    const folder = parameters.IsTroubleshootDocumentDownload
      ? "{TroubleshootDocumentDirectory}"
      : "{DownloadDirectory}";
    return {
      actionType,
      headers,
      uri: `/services/data/v20.0/sobjects/${parameters.SourceObject}/${parameters.RecordId}/Body`,
      fileName: FileName && `${folder}/${FileName}`,
    };
  }
  if (actionType === "upload") {
    const { FilePath: sourcePath, ParentId: parentId } = parameters;
    const uri = "/services/data/v20.0/sobjects/Attachment";
    return { actionType, headers, uri, fileName: FileName, sourcePath, parentId };
  }
  const uri = Uri && !/^(https?:|\/)/i.test(Uri) ? `/${Uri}` : Uri;
  return { headers, uri, data: RequestBody ?? undefined, type: RequestMethod || "GET" };
}

function ask(request: CrmRequest): Promise<HttpAnswer> {
  return versions.ask(request.uri ?? "", (uri) => HTTP.setSalesforceRequest({ ...request, uri }));
}

function isForOrg({ uri = "" }: CrmRequest): boolean {
  return uri.startsWith("/") || isOurs(uri);
}

/** Callers expect the reason for a failure, and the outcome of a download, as text. */
function replyOf({ status, headers, body }: HttpAnswer, { actionType }: CrmRequest): HttpReply {
  const Answer = { ResponseHeaders: headers, ResponseBody: body, StatusCode: status };
  const Status = status >= 200 && status < 300;
  return Status && actionType !== "download" ? { Status, Answer } : { Status, Result: JSON.stringify(Answer) };
}

let renewal: ReturnType<typeof OAUTH.renewSession> | undefined;

/**
 * Gets a new token, unless another request has already done so. Requests that are refused at the same time share one renewal,
 * since the org may accept the refresh token only once. After the org has moved, the old token still works, but only a renewal
 * tells the new address.
 */
async function renewSession(refusedToken: string, hasMoved = false): ReturnType<typeof OAUTH.renewSession> {
  if (credentials().session_id !== refusedToken) return "renewed";
  renewal ??= (hasMoved ? OAUTH.renewSession() : renewUnlessSound()).finally(() => {
    renewal = undefined;
  });
  return renewal;
}

async function renewUnlessSound(): ReturnType<typeof OAUTH.renewSession> {
  return (await isSessionSound()) ? "not now" : OAUTH.renewSession();
}

/** Whether the token is still good. A request can also be refused for other reasons, and only the identity service can tell. */
async function isSessionSound(): Promise<boolean> {
  const { user_info_url, instance_url } = credentials();
  const ask = (uri: string) => HTTP.setSalesforceRequest({ uri });
  const answer = await askIdentity(ask, user_info_url, instance_url).catch(() => undefined);
  return !answer || !refusesToken(answer);
}

function mayInterrupt(): boolean {
  return dispatchEvent(new Event("interrupt", { cancelable: true }));
}

async function signOutOnce(): Promise<void> {
  if (isSigningOut) return;
  alert("Your remote access has been revoked. Please navigate back to the home screen to logout and re-authenticate.");
  await signOut(SESSION_ENDED);
}
