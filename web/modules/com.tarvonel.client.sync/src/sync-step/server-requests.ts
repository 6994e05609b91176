/**
 * How a step asks the server. If the server keeps refusing a request, the request is given up, and the run ends as failed.
 * Without a connection, a request waits until there is one.
 */
import { Deferred, type Outcome } from "#lib/utils";
import {
  Facade,
  hasConnection,
  ServiceRequestError,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { pauses } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { translate } from "#toolkit/core/texts";
import type {
  ErrorRecord,
  RequestState,
  ServerReply,
  ServerRequest,
  ServerRequestBody,
  ValueMapEntry,
} from "../api.ts";
import { clientInfo } from "./client-info.ts";
import { type Listener, tell } from "./device-requests.ts";
import { addressed } from "./protocols.ts";
import { isFailure, judgeFailure, judgeReply, type RequestFailure } from "./reply.ts";
import { withoutSecrets } from "./secrets.ts";
import type { SyncStep } from "./sync-step.ts";
import { addTimeLog, isTimeLogged, keepTimeLog, sendTimeLogs, takeTimeLog } from "./time-logs.ts";

declare module "../api.ts" {
  interface RunState {
    /** The server's answer to the question who is signed in. */
    SIGNED_IN?: Outcome<UserInfo | null>;
  }
}

/**
 * A request that the server doesn't carry out is sent three times. If the server is just busy, it gets these pauses in between,
 * in milliseconds: a first sync would otherwise end after a moment of overload, and begin anew.
 */
const PAUSES = [10_000, 30_000];
const NO_REASON = "The org gives no reason";
/**
 * How often a request may get lost although the device reports a connection. After that the technician is warned that it is
 * poor.
 */
const LOSSES = 2;

interface Result {
  reply: ServerReply | null;
  failure?: RequestFailure;
  timeLog?: ValueMapEntry;
}

/**
 * Resolves with the reply, or with null if the request was given up; `done` then also gets the reason and its details. If the
 * run is stopped meanwhile, it never resolves.
 */
export function askServer<Reply extends object = ServerReply>(
  step: SyncStep,
  asked: ServerRequest,
  listener?: Listener<Reply | null>,
): Outcome<Reply | null> {
  const answer = new Deferred<Reply | null>();
  step.__serviceRequestCount++;
  const canFail = step.canFail || asked.canFail;
  const lastCall = asked.lastCall || listener?.lastCall;
  const request: ServerRequest = { protocol: "APEXREST", ...asked, canFail, lastCall, data: asked.data ?? {} };
  addClientInfo(step, request);
  answer.done((reply, reason, details) => tell(step, listener, reply, request, reason, details));
  const state = stateOf(step.__name, request);
  if (!asked.isFarewell) step.__onRequestStarted(state);
  const exchange = sendUntilAnswered(step, request).catch((error: unknown) => giveUp(step, request, error));
  void exchange.then(({ reply, failure, timeLog }) => {
    const errorMessage = failure?.message ?? "";
    const errorData = failure?.errorData ?? [{ errorMsg: errorMessage }];
    const canGoOn = Boolean(failure && isExpected(request, failure));
    Object.assign(state, { error: Boolean(failure), errorMessage, errorData, canFail: canGoOn });
    if (!asked.isFarewell) step.__onRequestCompleted(state);
    if (!step.getSyncThread()) return;
    try {
      answer.resolve(reply as Reply | null, failure?.message, failure?.errorData, failure?.kind);
    } catch (error) {
      if (request.canFail === true) step.__logger.error(`Error in HTTP Request Handler: ${error}`);
      else step.__failInTheEnd(error);
    }
    keepTimeLog(step, timeLog);
    if (request.lastCall && !failure) void sendTimeLogs(step);
    step._addResumeHandler(step._complete);
  });
  return answer.promise();
}

/**
 * For requests that the org may refuse while the run goes on: returns the reason. After any other failure there is neither an
 * answer nor a reason, and the run ends as failed.
 */
export function tryServer<Reply extends object = ServerReply>(
  step: SyncStep,
  request: ServerRequest,
): Promise<{ answer?: Reply | null; refusal?: string }> {
  return new Promise((resolve) => {
    askServer<Reply>(step, { ...request, canFail: "if refused" }).done((answer, _, errorData, kind) => {
      const [reason] = (errorData ?? []) as ErrorRecord[];
      resolve({ answer, refusal: kind === "refused" ? reason?.errorMsg || NO_REASON : undefined });
    });
  });
}

/** Asks the server who is signed in, once per run. The device renews the session on the way if it has to. */
export function askWhoIsSignedIn(step: SyncStep): Outcome<UserInfo | null> {
  const data = { eventType: "SFDC", eventName: "UserInfo" };
  const answer = step._getState("SIGNED_IN") ?? askServer<UserInfo>(step, { methodName: "getUserInfo", data });
  step._setState("SIGNED_IN", answer);
  return answer;
}

export function addClientInfo(step: SyncStep, request: ServerRequest): void {
  const startTime = step._getState("SYNC_START_TIME");
  const info = clientInfo({ userId: step._getUserId(), deviceId: step._getClientUuid(), startTime });
  request.data = { ...(request.data as ServerRequestBody), clientInfo: [info] };
}

/** Sends the request until it succeeds or is given up. Once the step is stopped, the promise stays open for ever. */
export async function sendUntilAnswered(step: SyncStep, request: ServerRequest): Promise<Result> {
  let retries = 0;
  let losses = 0;
  for (;;) {
    const result = await sendOnce(step, request);
    const { failure } = result;
    if (failure?.kind === "unheard") step.__onUnheard(request);
    if (!failure || request.isFarewell) return result;
    if (step.__stopped) return new Promise(() => {});

    const isHeard = failure.kind !== "unheard";
    if (isHeard && isExpected(request, failure)) return result;
    if (isHeard && (step._getState("FAILED") || retries >= PAUSES.length)) {
      step._fail();
      return result;
    }
    if (isPassing(failure)) {
      await pauses.letPass(PAUSES[retries]!);
      if (step.__stopped) return new Promise(() => {});
    }
    const isConnected = await hasConnection();
    if (isConnected && losses >= LOSSES && request.canWait) return result;
    if (isConnected && losses < LOSSES) {
      if (isHeard) retries++;
      else losses++;
      step.__onInfo(`${isHeard ? "Server" : "Connection"} error. Retrying failed request...`);
    } else {
      if (isConnected) step.__onConnectionWarning();
      await waitForConnection(step);
      losses = 1;
    }
    if (step.__stopped) return new Promise(() => {});
  }
}

/** Pauses the run, and waits until the request can be sent again. */
export async function waitForConnection(step: SyncStep): Promise<void> {
  step._pauseSync();
  step.__onConnectionLoss("Connection Lost");
  step.__onInfo("Not connected, sync event paused...");
  while (!step.__stopped && !(await hasConnection()));
}

export async function sendOnce(step: SyncStep, asked: ServerRequest): Promise<Result> {
  const isSoap = asked.protocol === "SOAP" || asked.protocol === "WSSOAP";
  // SOAP calls name the session, and the one that the last configuration sync has stored may have ended weeks ago
  const user = isSoap ? await askWhoIsSignedIn(step) : undefined;
  const request = addressed(asked, user?.UserSessionId as string | undefined);
  const { method, uri, methodName, headers, data } = request;
  const info = `(${step.__name}) ${method} ${uri}${methodName ? ` (${methodName})` : ""}`;
  step.__onInfo(`(HTTP) ${info}`);
  if (isTimeLogged(step)) addTimeLog(step, request);
  try {
    const response = await Facade.createHTTPRequest().execute({ method, uri, headers, data });
    const timeLog = takeTimeLog(step, response.data);
    step.__logger.debug(() => `(HTTP Response) ${info} ${withoutSecrets(JSON.stringify(response.data) ?? "")}`);
    const reply = judgeReply(request, response, step.__name);
    if (isFailure(reply)) return refuse(step, reply, asked);
    return { reply, timeLog };
  } catch (error) {
    if (!(error instanceof ServiceRequestError)) throw error;
    if (isSoap) step._setState("SIGNED_IN", undefined); // the session may have ended during the run
    return refuse(step, judgeFailure(request, error.response), asked);
  }
}

/** Handles errors of the application itself, after which another attempt would end in the same way. */
function giveUp(step: SyncStep, request: ServerRequest, error: unknown): Result {
  step.__logger.error(error);
  if (request.canFail !== true) step._fail();
  const message = String(error);
  return refuse(step, { kind: "failed", message, errorData: [{ errorMsg: message }] }, request);
}

function refuse(step: SyncStep, failure: RequestFailure, request: ServerRequest): Result {
  const { message, errorData, isReason } = failure;
  if (request.complaint) errorData.unshift({ errorMsg: request.complaint });
  const canGoOn = isExpected(request, failure);
  if (!canGoOn) step.__onError(message);
  else if (!request.isFarewell) step.__onInfo(message); // a refusal that the run expects is no error
  if (isReason && !canGoOn) {
    step._setState("ERROR_MESSAGE", message);
    step._setState("ERROR_DATA", errorData);
  }
  return { reply: null, failure };
}

/** Whether the run goes on after this failure. */
function isExpected({ canFail }: ServerRequest, { kind }: RequestFailure): boolean {
  return canFail === true || (canFail === "if refused" && kind === "refused");
}

/** Whether a later attempt may well succeed. No pause mends anything else, so nobody has to wait for one. */
function isPassing({ kind, message }: RequestFailure): boolean {
  return kind === "busy" || isInUse(message);
}

function stateOf(step: string, { methodName, data, subDesc }: ServerRequest): RequestState {
  const { eventName = "", eventType } = data as ServerRequestBody;
  return {
    syncEventName: step,
    requestMethodName: methodName,
    requestEventName: subDesc ? `${eventName} (${subDesc})` : eventName,
    requestEventType: eventType,
    startDate: new Date(),
    time: Date.now(),
    status: translate("IPAD022_TAG002", "Running..."),
  };
}
