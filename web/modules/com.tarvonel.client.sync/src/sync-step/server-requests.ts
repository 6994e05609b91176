import { Deferred, isTrue, type Outcome } from "#lib/utils";
import { Facade, ServiceRequestError } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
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
import type { Listener } from "./device-requests.ts";
import { addressed } from "./protocols.ts";
import { isFailure, judgeFailure, judgeReply, type RequestFailure } from "./reply.ts";
import { withoutSecrets } from "./secrets.ts";
import type { SyncStep } from "./sync-step.ts";
import { StepTimeLogs } from "./time-logs.ts";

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
 * How a step asks the server. If the server keeps refusing a request, the request is given up, and the run ends as failed.
 * Without a connection, a request waits until there is one.
 */
export class StepServerRequests extends StepTimeLogs {
  /** Set if the run can do without everything that the step asks for. */
  canFail = false;

  static letPass = (milliseconds: number): Promise<void> => new Promise((go) => setTimeout(go, milliseconds));

  /**
   * Resolves with the reply, or with null if the request was given up; `done` then also gets the reason and its details. If the
   * run is stopped meanwhile, it never resolves.
   */
  _initHTTPServiceRequest<Reply extends object = ServerReply>(
    this: SyncStep,
    asked: ServerRequest,
    listener?: Listener<Reply | null>,
  ): Outcome<Reply | null> {
    const answer = new Deferred<Reply | null>();
    answer.done((reply, reason, details) => this._tell(listener, reply, asked, reason, details));
    this.__serviceRequestCount++;
    const canFail = this.canFail || asked.canFail;
    const lastCall = asked.lastCall || listener?.lastCall;
    const request: ServerRequest = { protocol: "APEXREST", ...asked, canFail, lastCall, data: asked.data ?? {} };
    this._addClientInfo(request);
    const state = stateOf(this.__name, request);
    if (!asked.isFarewell) this.__onRequestStarted(state);
    const exchange = this._initHTTPServiceRequestInternal(request).catch((error: unknown) =>
      this.#giveUp(request, error),
    );
    void exchange.then(({ reply, failure, timeLog }) => {
      const errorMessage = failure?.message ?? "";
      const errorData = failure?.errorData ?? [{ errorMsg: errorMessage }];
      const canGoOn = Boolean(failure && isExpected(request, failure));
      Object.assign(state, { error: Boolean(failure), errorMessage, errorData, canFail: canGoOn });
      if (!asked.isFarewell) this.__onRequestCompleted(state);
      if (!this.getSyncThread()) return;
      try {
        answer.resolve(reply as Reply | null, failure?.message, failure?.errorData, failure?.kind);
      } catch (error) {
        if (request.canFail === true) this.__logger.error(`Error in HTTP Request Handler: ${error}`);
        else this._failInTheEnd(error);
      }
      this.__handleProcessedTimeLogging(timeLog);
      if (request.lastCall && !failure) void this.__createRemainingTimeLogs();
      this._addResumeHandler(this._complete);
    });
    return answer.promise();
  }

  /**
   * For requests that the org may refuse while the run goes on: returns the reason. After any other failure there is neither an
   * answer nor a reason, and the run ends as failed.
   */
  _attempt<Reply extends object = ServerReply>(
    this: SyncStep,
    request: ServerRequest,
  ): Promise<{ answer?: Reply | null; refusal?: string }> {
    return new Promise((resolve) => {
      this._initHTTPServiceRequest<Reply>({ ...request, canFail: "if refused" }).done((answer, _, errorData, kind) => {
        const [reason] = (errorData ?? []) as ErrorRecord[];
        resolve({ answer, refusal: kind === "refused" ? reason?.errorMsg || NO_REASON : undefined });
      });
    });
  }

  /** Asks the server who is signed in, once per run. The device renews the session on the way if it has to. */
  _askWhoIsSignedIn(this: SyncStep): Outcome<UserInfo | null> {
    const data = { eventType: "SFDC", eventName: "UserInfo" };
    const answer =
      this._getState("SIGNED_IN") ?? this._initHTTPServiceRequest<UserInfo>({ methodName: "getUserInfo", data });
    this._setState("SIGNED_IN", answer);
    return answer;
  }

  /** Whether the device reports a connection. */
  async _checkConnectivity(): Promise<boolean> {
    try {
      const { data } = await Facade.createConnectivityRequest().execute();
      return isTrue(data);
    } catch {
      return false;
    }
  }

  _addClientInfo(request: ServerRequest): void {
    const startTime = this._getState("SYNC_START_TIME");
    const info = clientInfo({ userId: this._getUserId(), deviceId: this._getClientUuid(), startTime });
    request.data = { ...(request.data as ServerRequestBody), clientInfo: [info] };
  }

  /** Sends the request until it succeeds or is given up. Once the step is stopped, the promise stays open for ever. */
  async _initHTTPServiceRequestInternal(this: SyncStep, request: ServerRequest): Promise<Result> {
    let retries = 0;
    let losses = 0;
    for (;;) {
      const result = await this._sendOnce(request);
      const { failure } = result;
      if (!failure || request.isFarewell) return result;
      if (this.__stopped) return new Promise(() => {});

      const isHeard = failure.kind !== "unheard";
      if (isHeard && isExpected(request, failure)) return result;
      if (isHeard && (this._getState("FAILED") || retries >= PAUSES.length)) {
        this._fail();
        return result;
      }
      if (isPassing(failure)) {
        await StepServerRequests.letPass(PAUSES[retries]!);
        if (this.__stopped) return new Promise(() => {});
      }
      const isConnected = await this._checkConnectivity();
      if (isConnected && losses >= LOSSES && request.canWait) return result;
      if (isConnected && losses < LOSSES) {
        if (isHeard) retries++;
        else losses++;
        this.__onInfo(`${isHeard ? "Server" : "Connection"} error. Retrying failed request...`);
      } else {
        if (isConnected) this.__onConnectionWarning();
        await this._waitForConnection();
        losses = 1;
      }
      if (this.__stopped) return new Promise(() => {});
    }
  }

  /** Pauses the run, and waits until the request can be sent again. */
  async _waitForConnection(): Promise<void> {
    this._pauseSync();
    this.__onConnectionLoss("Connection Lost");
    this.__onInfo("Not connected, sync event paused...");
    while (!this.__stopped && !(await this._checkConnectivity()));
  }

  async _sendOnce(this: SyncStep, asked: ServerRequest): Promise<Result> {
    const isSoap = asked.protocol === "SOAP" || asked.protocol === "WSSOAP";
    // SOAP calls name the session, and the one that the last configuration sync has stored may have ended weeks ago
    const user = isSoap ? await this._askWhoIsSignedIn() : undefined;
    const request = addressed(asked, user?.UserSessionId as string | undefined);
    const { method, uri, methodName, headers, data } = request;
    const info = `(${this.__name}) ${method} ${uri}${methodName ? ` (${methodName})` : ""}`;
    this.__onInfo(`(HTTP) ${info}`);
    if (this._isTimeLogged()) this.__addSyncTimeLog(request);
    try {
      const response = await Facade.createHTTPRequest().execute({ method, uri, headers, data });
      const timeLog = this.__handleReceivedTimeLogging(response.data);
      this.__logger.debug(() => `(HTTP Response) ${info} ${withoutSecrets(JSON.stringify(response.data) ?? "")}`);
      const reply = judgeReply(request, response, this.__name);
      if (isFailure(reply)) return this.#refuse(reply, asked);
      return { reply, timeLog };
    } catch (error) {
      if (!(error instanceof ServiceRequestError)) throw error;
      if (isSoap) this._setState("SIGNED_IN", undefined); // the session may have ended during the run
      return this.#refuse(judgeFailure(request, error.response), asked);
    }
  }

  /** Handles errors of the application itself, after which another attempt would end in the same way. */
  #giveUp(request: ServerRequest, error: unknown): Result {
    this.__logger.error(error);
    if (request.canFail !== true) this._fail();
    const message = String(error);
    return this.#refuse({ kind: "failed", message, errorData: [{ errorMsg: message }] }, request);
  }

  #refuse(failure: RequestFailure, request: ServerRequest): Result {
    const { message, errorData, isReason } = failure;
    if (request.complaint) errorData.unshift({ errorMsg: request.complaint });
    const canGoOn = isExpected(request, failure);
    if (!canGoOn) this.__onError(message);
    else if (!request.isFarewell) this.__onInfo(message); // a refusal that the run expects is no error
    if (isReason && !canGoOn) {
      this._setState("ERROR_MESSAGE", message);
      this._setState("ERROR_DATA", errorData);
    }
    return { reply: null, failure };
  }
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
