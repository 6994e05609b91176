import { KLOR } from "#lib/utils";
import type { ServiceResponse } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import {
  BUSY,
  FOREIGN_NETWORK,
  isOverloaded,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { isSoapAnswer, soapFaultOf } from "#modules/com.tarvonel.client.sal/src/impl";
import { translateWords } from "#toolkit/core/texts";
import type { ErrorRecord, ServerReply, ServerRequest, ServerRequestBody } from "../api.ts";
import { withoutSecrets } from "./secrets.ts";

/** Why there is no usable reply. */
export interface RequestFailure {
  /**
   * - "unheard": the connection is to blame;
   * - "busy": the server can't answer at the moment, and may do so a little later;
   * - "refused": the org's own code has refused the request or failed on it, or the office has hidden the object;
   * - "failed": everything else.
   */
  kind: "unheard" | "busy" | "refused" | "failed";
  message: string;
  errorData: ErrorRecord[];
  /** Whether the run gives this as its reason when it ends as failed. */
  isReason?: boolean;
}

/** Errors with which the org may answer any request, and what the technician can do about them. */
const TO_DO: Record<string, string> = {
  INVALID_OPERATION_WITH_EXPIRED_PASSWORD:
    "Your password has expired. Please sign out and in again to choose another one.",
  // the device has tried in vain to renew the session. After signing out, the technician couldn't sign in again
  INVALID_SESSION_ID:
    "The server doesn't let you in at the moment. Your office may allow it only at some hours, or from some networks. Please stay signed in, and sync again later.",
};

const SOAP_API = 'The setting "soap-api" is missing, or doesn\'t fit this server. Please tell your administrator.';

/** The errors with which the server says that the technician may not see an object. Asking again wouldn't help. */
const HIDDEN = /INSUFFICIENT_ACCESS|NOT_FOUND|INVALID_TYPE/;

const ABOUT_TECHNICIAN = ["getUserInfo", "getUserConfiguration"];

const OF_SYNC = ["success", "valueMap", "values"];

/** The members by which answers of the org's own service are known. Each answer has at least one of them, perhaps null, or is empty. */
const KNOWN_BY: Partial<Record<string, string[]>> = {
  DataSyncRequest: OF_SYNC,
  MetaSyncRequest: OF_SYNC,
  getUserInfo: ["UserId", "UserLogin"],
};

/** Judges the reply to a request that has succeeded according to the device. */
export function judgeReply(
  request: ServerRequest,
  response: ServiceResponse,
  step: string,
): ServerReply | RequestFailure {
  const { protocol, uri } = request;
  const reply = KLOR.toObject(response.data);
  const isSoap = protocol === "SOAP" || protocol === "WSSOAP";
  if (isSoap ? !isSoapAnswer(reply) : isForeign(request, reply) || isSilent(request, reply)) {
    const message = `${step} Response data structure: invalid`;
    return { kind: "failed", message, errorData: [{ errorMsg: translateWords(FOREIGN_NETWORK) }], isReason: true };
  }
  const fault = protocol === "WSSOAP" ? soapFaultOf(reply) : undefined;
  const { success, errors, message } = (
    fault ? { success: false, errors: [{ errorMsg: fault }] } : reply
  ) as ServerReply;
  if (success !== false) return (reply || {}) as ServerReply;

  const name = bodyOf(request).eventName ?? bodyOf(request)["methodName"];
  const label = name ? `:${name}` : "";
  return {
    kind: "refused",
    message: withoutSecrets(`Request error: ${uri}${label}${JSON.stringify(response)}`),
    errorData: errors?.length ? errors : [{ errorMsg: message || `Unexpected Error: ${label}` }],
  };
}

/** The server's answer to a request that has failed. */
interface Answer {
  StatusCode?: number | string;
  ResponseBody?: unknown;
}

/** Judges a request that has failed according to the device. */
export function judgeFailure(request: ServerRequest, response: ServiceResponse): RequestFailure {
  const text = textOf(response.data) || "Unknown";
  const name = bodyOf(request).eventName ?? bodyOf(request)["methodName"] ?? "";
  const message = withoutSecrets(`Request error: ${request.uri}:${name} (${text}) ${JSON.stringify(response)}`);
  const answer = (jsonOf(text) ?? {}) as Answer;
  const hasNoStatus = !response.headers?.["status"] || text.includes("UNKNOWN_EXCEPTION");
  const isUnheard = hasNoStatus && !/^[45]/.test(String(answer.StatusCode || -1));
  if (isUnheard) return { kind: "unheard", message, errorData: [{ errorMsg: withoutSecrets(text) }] };

  const { errorCode = "", reason } = reasonOf(request, answer);
  const errorData = [{ errorMsg: reason }, { errorMsg: `Error Code:${errorCode}` }];
  if (isOverloaded(text)) {
    errorData[0] = { errorMsg: translateWords(BUSY) };
    return { kind: "busy", message, errorData, isReason: true };
  }
  const isOwnCode = request.protocol === "WSSOAP" ? Boolean(reason) : errorCode === "APEX_ERROR";
  const isRefused = isOwnCode || HIDDEN.test(`${errorCode} ${reason}`);
  return { kind: isRefused ? "refused" : "failed", message, errorData, isReason: true };
}

export function isFailure(verdict: ServerReply | RequestFailure): verdict is RequestFailure {
  return typeof verdict === "object" && "errorData" in verdict; // the answer of a SOAP service is text
}

/** Whether something else answers in place of the org, such as the gateway of a hotel's network. */
function isForeign({ methodName = "" }: ServerRequest, reply: unknown): boolean {
  if (!reply || typeof reply === "string") return Boolean(reply);
  const members = Object.keys(reply);
  const known = KNOWN_BY[methodName];
  return known !== undefined && members.length > 0 && !members.some((name) => known.includes(name));
}

/**
 * Whether a reply is empty although it mustn't be. A server without news still reports success; if an empty reply were taken
 * for that, records would be left out for good.
 */
function isSilent(request: ServerRequest, reply: unknown): boolean {
  if (request.mayBeSilent) return false;
  const isAsking = bodyOf(request).eventType === "SYNC" || ABOUT_TECHNICIAN.includes(request.methodName ?? "");
  return reply === "" || (isAsking && Object.values(reply ?? {}).every((member) => member === null));
}

function reasonOf(
  { protocol }: ServerRequest,
  { StatusCode, ResponseBody }: Answer,
): { errorCode?: string; reason?: string } {
  if (protocol === "WSSOAP") return { reason: soapFaultOf(ResponseBody) };
  const [first] = [jsonOf(ResponseBody) ?? []].flat() as { errorCode?: string; message?: string }[];
  const { errorCode = "", message } = first ?? {};
  const toDo = TO_DO[errorCode];
  const reason = toDo ? translateWords(toDo) : message;
  if (protocol !== "SOAP") return { errorCode, reason };
  const fault = soapFaultOf(ResponseBody);
  // an org that understands the call gives its reason a code
  const isMisunderstood = fault ? !/^[A-Z_]+:/.test(fault) : String(StatusCode) === "404";
  return { reason: isMisunderstood ? translateWords(SOAP_API) : (fault ?? reason) };
}

function bodyOf({ data }: ServerRequest): ServerRequestBody & { methodName?: string } {
  return typeof data === "object" ? data : {};
}

function textOf(data: unknown): string {
  return typeof data === "string" ? data : data ? JSON.stringify(data) : "";
}

function jsonOf(text: unknown): object | undefined {
  const read = KLOR.toObject(text);
  return typeof read === "object" && read ? read : undefined;
}
