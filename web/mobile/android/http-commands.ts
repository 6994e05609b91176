import { ApiVersions } from "#container/api-versions";
import type { HttpResult } from "#modules/com.tarvonel.client.native.laptop/src/wire-replies";
import { credentials } from "./credentials.ts";
import type { Reply } from "./file.ts";
import { askIdentity, type CrmRequest, type Header, HTTP, type HttpAnswer, isOurs, refusesToken } from "./http.ts";
import { OAUTH } from "./sign-in.ts";

interface HttpParameters {
  Uri?: string;
  RequestBody?: string;
  RequestMethod?: string;
  /** JSON text of a list. */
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
 * Sends a request to the org. When the org no longer takes the access token, it is renewed and the request sent once more.
 * When the sign-in itself has been revoked, the technician is signed out, and nobody waits for an answer any more. What
 * they are working on comes first: then the request fails, and a later one finds out again.
 */
export async function executeHTTP(method: string, parameters: HttpParameters): Promise<HttpReply | undefined> {
  if (isSigningOut) return undefined;
  const request = requestOf(method.toLowerCase(), parameters);
  const { session_id: token } = credentials();
  try {
    if (request.actionType === "upload") await versions.prepare(request.uri!);
    const answer = await ask(request);
    if (answer.status !== 401 || !isForOrg(request)) return replyOf(answer, request);

    const renewed = await renewSession(token, answer.isFromElsewhere);
    if (renewed === "revoked" && mayInterrupt()) return void (await signOutOnce());
    return replyOf(renewed === "renewed" ? await ask(request) : answer, request);
  } catch (error) {
    return { Status: false, Result: (error as Error).message };
  }
}

/** From now on nobody waits for answers, nor has to hear that the session is over. */
export function signOut(): Promise<void> {
  isSigningOut = true;
  return OAUTH.signOut();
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
  // what isn't a path of the data API is posted, whatever method was meant
  const type = uri?.startsWith("/services/data/") ? RequestMethod : "POST";
  return { headers, uri, data: RequestBody, type };
}

function ask(request: CrmRequest): Promise<HttpAnswer> {
  return versions.ask(request.uri ?? "", (uri) => HTTP.setSalesforceRequest({ ...request, uri }));
}

function isForOrg({ uri = "" }: CrmRequest): boolean {
  return uri.startsWith("/") || isOurs(uri);
}

/** Reasons for a failure and places of files are read as text. */
function replyOf({ status, headers, body }: HttpAnswer, { actionType }: CrmRequest): HttpReply {
  const Answer = { ResponseHeaders: headers, ResponseBody: body, StatusCode: status };
  const Status = status >= 200 && status < 300;
  return Status && actionType !== "download" ? { Status, Answer } : { Status, Result: JSON.stringify(Answer) };
}

let renewal: ReturnType<typeof OAUTH.renewSession> | undefined;

/**
 * While a request waits for its refusal, another one may have got a fresh token already. Those that are refused side by side
 * share one renewal: the org may take the refresh token only once. After a move of the org the token is sound, and only
 * another one tells the new address.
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

/** A request can be refused for reasons of its own. Only the identity service knows that the token is at fault. */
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
  await signOut();
}
