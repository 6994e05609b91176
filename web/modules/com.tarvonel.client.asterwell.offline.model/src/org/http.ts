import { BaseObject, reportFailure } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { Facade, hasConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import {
  ANSWERS_NOTHING,
  BUSY,
  FOREIGN_NETWORK,
  isOverloaded,
  refusalIn,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { explorer } from "../explorer.ts";
import { host } from "../host.ts";

/**
 * Why a request has failed, from temporary reasons to lasting ones:
 *
 * - "unheard": there was no answer, or it didn't come from the org;
 * - "busy": the org can't answer at the moment, because a session has ended or there are too many requests;
 * - "broken off": the org started on the request, and says why it couldn't finish;
 * - "refused": the org won't do this.
 */
const FAILURES = ["unheard", "busy", "broken off", "refused"] as const;

export type Failure = (typeof FAILURES)[number];

/** How often a request is sent before the technician is asked. */
const ATTEMPTS = { unheard: 2, answered: 3 };

/** Status codes that mean that the org won't do something. */
const REFUSALS = [400, 403, 404];

/** Shown to the technician if the org gives no reason. */
const UNHEARD = "The org could not be reached. Please try again later.";
const UNDONE = "The org could not do what it was asked for. Please try again later.";

/** The technician has given up waiting for the org. */
export class RequestCanceled extends Error {
  constructor() {
    super("The technician has canceled the request");
  }
}

/** The message is for the technician. The cause is the original text of the answer. */
export class RequestFailed extends Error {
  constructor(
    readonly failure: Failure,
    message: string,
    cause?: string,
  ) {
    super(message, { cause });
  }

  /** Whether the reason is this one or a more lasting one. */
  isAtLeast(failure: Failure): boolean {
    return FAILURES.indexOf(this.failure) >= FAILURES.indexOf(failure);
  }
}

export interface QueryReply<Row> {
  records: Row[];
  nextRecordsUrl?: string;
}

export interface HttpReply<Body> {
  data: Body;
  headers?: Record<string, string>;
}

interface Call {
  url: string;
  method: "GET" | "POST";
  data?: unknown;
  headers?: Record<string, string>;
}

interface CallOptions {
  /**
   * Failures for this reason or a more lasting one are thrown at once as `RequestFailed`. The technician decides about all
   * others.
   */
  throws?: Failure;
}

/**
 * Sends the explorer's requests to the org. Failed requests are repeated. If that doesn't help, the technician decides once for
 * all waiting requests: they either continue, or all fail with `RequestCanceled`.
 */
export class Http extends BaseObject {
  /** While this is set, requests wait for the technician's decision. */
  static #pause?: Deferred<void>;
  static #cancellations = 0;
  static #watchers: (() => void)[] = [];
  /**
   * When the first request that got an answer was sent, by the org's clock. The device's clock may be wrong, or be corrected at
   * any moment.
   */
  firstSentAt?: string;

  /** Without an `isAttended` technician, failed requests end as if they had given up. */
  constructor(private readonly isAttended = true) {
    super();
  }

  /** Holds back all requests until `resume` or `cancel` is called. */
  static pause(): void {
    Http.#pause ??= new Deferred<void>();
  }

  static resume(): void {
    Http.#endPause((pause) => pause.resolve());
  }

  static cancel(): void {
    Http.#cancellations++;
    Http.#endPause((pause) => pause.reject(new RequestCanceled()));
    const watchers = Http.#watchers;
    Http.#watchers = [];
    for (const tell of watchers) {
      try {
        tell();
      } catch (error) {
        reportFailure(error);
      }
    }
  }

  /** Calls the watcher at the next cancellation, and only then. */
  static onConnectionCanceled(watcher: () => void): void {
    Http.#watchers.push(watcher);
  }

  static offConnectionCanceled(watcher: () => void): void {
    Http.#watchers = Http.#watchers.filter((each) => each !== watcher);
  }

  static #endPause(end: (pause: Deferred<void>) => void): void {
    const pause = Http.#pause;
    Http.#pause = undefined;
    if (pause) end(pause);
  }

  /** For an office's own code, which gets the org's whole answer: `data` and `headers`. */
  async doGet<Body>({ url, headers }: Pick<Call, "url" | "headers">): Promise<HttpReply<Body>> {
    return this.#send<Body>({ url, method: "GET", headers });
  }

  async doPost<Body>({ url, data = {}, headers }: Pick<Call, "url" | "data" | "headers">): Promise<HttpReply<Body>> {
    return this.#send<Body>({ url, method: "POST", data, headers });
  }

  doHttpGetQuery<Row>(query: string): Promise<HttpReply<QueryReply<Row>>> {
    return this.doGet({ url: addressOf(query) });
  }

  async get<Body>(url: string, options?: CallOptions): Promise<Body> {
    return (await this.#send<Body>({ url, method: "GET" }, options)).data;
  }

  async post<Body>(url: string, data: unknown = {}, options?: CallOptions): Promise<Body> {
    return (await this.#send<Body>({ url, method: "POST", data }, options)).data;
  }

  /** The first page of results for a query in the CRM's query language. "queryAll" also finds deleted records. */
  query<Row>(query: string, options?: CallOptions & { resource?: "query" | "queryAll" }): Promise<QueryReply<Row>> {
    return this.get(addressOf(query, options?.resource), options);
  }

  async *pagesOf<Row>(query: string, options?: Parameters<Http["query"]>[1]): AsyncGenerator<Row[]> {
    let page = await this.query<Row>(query, options);
    yield page.records;
    while (page.nextRecordsUrl) {
      page = await this.get<QueryReply<Row>>(page.nextRecordsUrl);
      yield page.records;
    }
  }

  async findAll<Row>(...question: Parameters<Http["query"]>): Promise<Row[]> {
    const found: Row[] = [];
    for await (const records of this.pagesOf<Row>(...question)) found.push(...records);
    return found;
  }

  /** Returns undefined if the org refuses the query. */
  async findIfAllowed<Row>(query: string, options?: Parameters<Http["query"]>[1]): Promise<Row[] | undefined> {
    try {
      return await this.findAll<Row>(query, { ...options, throws: "refused" });
    } catch (error) {
      if (error instanceof RequestFailed) return undefined;
      throw error;
    }
  }

  /** Empty if the org refuses to tell. */
  async findAllowed<Row>(query: string): Promise<Row[]> {
    return (await this.findIfAllowed<Row>(query)) ?? [];
  }

  async #send<Body>(call: Call, { throws }: CallOptions = {}): Promise<HttpReply<Body>> {
    const cancellations = Http.#cancellations;
    const endIfCanceled = () => {
      if (Http.#cancellations !== cancellations) throw new RequestCanceled();
    };
    const failures = { unheard: 0, answered: 0 };
    for (;;) {
      await Http.#pause;
      endIfCanceled();
      logger().info(() => `Executing HTTP (${call.method}): ${withoutValues(call.url)}`);
      const sentAt = performance.now();
      const reply = await attempt<Body>(call);
      if (!(reply instanceof RequestFailed)) {
        this.firstSentAt ??= timeBefore(reply.headers, performance.now() - sentAt);
        return reply;
      }
      endIfCanceled();
      logger().error(() => `Request error: ${withoutValues(call.url)} (${reply.cause ?? reply.message})`);
      if (throws && reply.isAtLeast(throws)) throw reply;
      const isConnected = await checkConnectivity();
      endIfCanceled();
      const kind = reply.failure === "unheard" ? "unheard" : "answered";
      if (isConnected && ++failures[kind] < ATTEMPTS[kind]) {
        logger().warning(`${kind === "answered" ? "Server" : "Connection"} error. Retrying failed request...`);
        continue;
      }
      if (!this.isAttended) throw new RequestCanceled();
      failures[kind] = 1;
      if (!isConnected) logger().warning("Not connected, request stream paused...");
      Http.#askTechnician(reply, isConnected);
    }
  }

  /** Asks one question for all waiting requests. */
  static #askTechnician({ failure, message }: RequestFailed, isConnected: boolean): void {
    if (Http.#pause) return;
    Http.pause();
    const pause = Http.#pause!;
    const whileAsked = (decide: () => void) => () => {
      if (Http.#pause === pause) decide();
    };
    const tells = isConnected && (failure === "broken off" || [BUSY, FOREIGN_NETWORK].includes(message));
    const choice = {
      onRetry: whileAsked(Http.resume),
      onCancel: whileAsked(Http.cancel),
      decided: pause,
      ...(tells && { errorMessage: message }),
    };
    try {
      if (!isConnected) explorer().showConnectionErrorDialog(choice);
      else if (failure === "unheard") explorer().showConnectionWarningDialog(choice);
      else explorer().showRequestErrorDialog(choice);
    } catch (error) {
      Http.cancel(); // without a dialog, nobody could ever decide
      throw error;
    }
  }
}

export function dataApi(): string {
  return `/services/data/v${KLOR.getClient().getApplicationParameter("sfdc-api-version") || "32.0"}`;
}

function addressOf(query: string, resource = "query"): string {
  return `${dataApi()}/${resource}?q=${encodeURIComponent(query)}`;
}

/** Calculates the time from the answer's date header. Undefined if it can't be read. */
function timeBefore(headers: HttpReply<unknown>["headers"], milliseconds: number): string | undefined {
  const time = Date.parse(headerIn(headers, "date")) - milliseconds;
  return Number.isNaN(time) ? undefined : new Date(time).toISOString();
}

function headerIn(headers: HttpReply<unknown>["headers"] = {}, wanted: string): string {
  return Object.entries(headers).find(([name]) => name.toLowerCase() === wanted)?.[1] ?? "";
}

async function attempt<Body>(call: Call): Promise<HttpReply<Body> | RequestFailed> {
  let answer: HttpReply<Body>;
  try {
    answer = await connection().createHTTPRequest().execute<Body>(call);
  } catch (error) {
    return failureOf(error);
  }
  const refusal = refusalIn(answer.data);
  if (refusal) return new RequestFailed("broken off", refusal);
  if (isOfOrg(call, answer)) return answer;
  return new RequestFailed("unheard", FOREIGN_NETWORK);
}

/**
 * Whether the answer comes from the org, and not from a network's log-in page. The org answers a query with a list, even if it
 * finds nothing. An office's own service may answer with a mere text.
 */
function isOfOrg({ url }: Call, { data, headers }: HttpReply<unknown>): boolean {
  const isQuery = url.startsWith(`${dataApi()}/query`);
  if (isQuery) return Array.isArray((data as Partial<QueryReply<unknown>> | null)?.records);
  return typeof data !== "string" || headerIn(headers, "content-type").includes("json");
}

/** Reads the error's text only: errors from the application's window have classes of their own. */
function failureOf(error: unknown): RequestFailed {
  const { message: text = String(error) } = error as Partial<Error>;
  const answer = text.replace(/^InternalServerError /, ""); // some containers put this before the org's answer
  const { StatusCode, ResponseBody } = readObject(answer);
  const [reason] = [KLOR.toObject<{ errorCode?: string; message?: string }>(ResponseBody ?? answer)].flat();
  const { errorCode = "", message } = reason ?? {};
  // the org's own code has failed, whatever the status: the same request may succeed later
  if (errorCode === "APEX_ERROR") return new RequestFailed("broken off", `APEX_ERROR: ${message}`, answer);
  if (isOverloaded(answer)) return new RequestFailed("busy", BUSY, answer);
  if (REFUSALS.includes(Number(StatusCode)) && !ANSWERS_NOTHING.test(errorCode))
    return new RequestFailed("refused", message || UNDONE, answer);
  const hasAnswered = /^[45]/.test(String(StatusCode)) && errorCode !== "UNKNOWN_EXCEPTION";
  return hasAnswered
    ? new RequestFailed("busy", message || UNDONE, answer)
    : new RequestFailed("unheard", message || UNHEARD, answer);
}

function readObject(text: string): { StatusCode?: number | string; ResponseBody?: string } {
  const read = text.startsWith("{") ? KLOR.toObject<object | string>(text) : {};
  return typeof read === "object" ? read : {};
}

export function checkConnectivity(): Outcome<boolean> {
  return hasConnection(undefined, connection());
}

/** In the application's window, only the application can reach the org. */
function connection(): typeof Facade {
  const requests = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice");
  return (requests?.["Facade"] as typeof Facade | undefined) ?? Facade;
}

/** Removes the values that a query looks for, so that no log shows them. */
function withoutValues(url: string): string {
  return decodeURIComponent(url).replace(/'(?:\\.|[^'\\])*'/g, "'***'");
}

function logger() {
  return KLOR.getLoggingService().getLogger();
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("Http", Http);
