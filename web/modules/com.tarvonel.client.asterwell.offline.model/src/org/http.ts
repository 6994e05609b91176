import { BaseObject, reportFailure } from "#lib/api";
import { Deferred, isTrue, KLOR, type Outcome, withFallback } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { ANSWERS_NOTHING, refusalIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { explorer } from "../explorer.ts";
import { host } from "../host.ts";

/**
 * Why a request has failed, from what may pass by itself to what stays:
 *
 * - "unheard": nobody has answered, or somebody else than the org;
 * - "busy": the org can't answer now, since a session has ended or there are too many requests;
 * - "broken off": the org has begun, and says why it couldn't go on;
 * - "refused": the org doesn't do such a thing.
 */
const FAILURES = ["unheard", "busy", "broken off", "refused"] as const;

export type Failure = (typeof FAILURES)[number];

/** How often a request is sent before the technician is asked. */
const ATTEMPTS = { unheard: 2, answered: 3 };

/** By these the org says that it won't do something. */
const REFUSALS = [400, 403, 404];

/** What the technician reads where the org gives no reason. */
const UNHEARD = "The org could not be reached. Please try again later.";
const UNDONE = "The org could not do what it was asked for. Please try again later.";

/** The technician has given up waiting for the org. */
export class RequestCanceled extends Error {
  constructor() {
    super("The technician has canceled the request");
  }
}

/** Its message is what the technician reads, and its cause what the device has heard, word for word. */
export class RequestFailed extends Error {
  constructor(
    readonly failure: Failure,
    message: string,
    cause?: string,
  ) {
    super(message, { cause });
  }

  /** Whether it has failed in this way, or one that stays longer. */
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
  /** Failures from this one on are thrown at once as `RequestFailed`. About all others the technician decides. */
  throws?: Failure;
}

/**
 * Asks the org for the explorer. What fails is tried again. In the end the technician decides, once for all requests that
 * wait: they go on, or each of them fails with `RequestCanceled`.
 */
export class Http extends BaseObject {
  /** While it is there, requests wait for the technician's answer. */
  static #pause?: Deferred<void>;
  static #cancellations = 0;
  static #watchers: (() => void)[] = [];
  /**
   * When the first request with an answer was sent, by the org's clock. The device's may be wrong, and somebody may put it
   * right at any moment.
   */
  firstSentAt?: string;

  /** Holds back all requests, until somebody resumes or cancels them. */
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

  /** Tells of the next cancellation, and of that one only. */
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

  /** For an office's own code, which is answered with all that the org says: the `data` and the `headers`. */
  doGet<Body>({ url, headers }: Pick<Call, "url" | "headers">): Outcome<HttpReply<Body>> {
    return Deferred.of(this.#send<Body>({ url, method: "GET", headers })).promise();
  }

  doPost<Body>({ url, data = {}, headers }: Pick<Call, "url" | "data" | "headers">): Outcome<HttpReply<Body>> {
    return Deferred.of(this.#send<Body>({ url, method: "POST", data, headers })).promise();
  }

  doHttpGetQuery<Row>(query: string): Outcome<HttpReply<QueryReply<Row>>> {
    return this.doGet({ url: addressOf(query) });
  }

  async get<Body>(url: string, options?: CallOptions): Promise<Body> {
    return (await this.#send<Body>({ url, method: "GET" }, options)).data;
  }

  async post<Body>(url: string, data: unknown = {}, options?: CallOptions): Promise<Body> {
    return (await this.#send<Body>({ url, method: "POST", data }, options)).data;
  }

  /** The first page of what a query in the CRM's language finds; "queryAll" also finds what is deleted. */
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

  /** Nothing where the org refuses to tell. */
  async findIfAllowed<Row>(query: string, options?: Parameters<Http["query"]>[1]): Promise<Row[] | undefined> {
    try {
      return await this.findAll<Row>(query, { ...options, throws: "refused" });
    } catch (error) {
      if (error instanceof RequestFailed) return undefined;
      throw error;
    }
  }

  /** None where the org refuses to tell. */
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
      failures[kind] = 1;
      if (!isConnected) logger().warning("Not connected, request stream paused...");
      Http.#askTechnician(reply, isConnected);
    }
  }

  /** One question for all that wait. */
  static #askTechnician({ failure, message }: RequestFailed, isConnected: boolean): void {
    if (Http.#pause) return;
    Http.pause();
    const pause = Http.#pause!;
    const whileAsked = (decide: () => void) => () => {
      if (Http.#pause === pause) decide();
    };
    const choice = { onRetry: whileAsked(Http.resume), onCancel: whileAsked(Http.cancel), decided: pause };
    try {
      if (!isConnected) explorer().showConnectionErrorDialog(choice);
      else if (failure === "unheard") explorer().showConnectionWarningDialog(choice);
      else explorer().showRequestErrorDialog({ ...choice, ...(failure === "broken off" && { errorMessage: message }) });
    } catch (error) {
      Http.cancel(); // nobody would ever answer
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

/** Each answer tells when it was made. */
function timeBefore(headers: Record<string, string> = {}, milliseconds: number): string | undefined {
  const time = Object.entries(headers).find(([name]) => name.toLowerCase() === "date")?.[1];
  return time && new Date(Date.parse(time) - milliseconds).toISOString();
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
  if (isOfOrg(call, answer.data)) return answer;
  return new RequestFailed("unheard", "The answer is none of the org's: this network may want a log-in first");
}

/** A query that finds nothing has a list, too. */
function isOfOrg({ url }: Call, data: unknown): boolean {
  const isQuery = url.startsWith(`${dataApi()}/query`);
  return (
    typeof data !== "string" && (!isQuery || Array.isArray((data as Partial<QueryReply<unknown>> | null)?.records))
  );
}

/** What fails in the window around this one has classes of its own. */
function failureOf(error: unknown): RequestFailed {
  const { message: text = String(error) } = error as Partial<Error>;
  const answer = text.replace(/^InternalServerError /, ""); // some containers put it before what the org says
  const { StatusCode, ResponseBody } = readObject(answer);
  const [reason] = [KLOR.toObject<{ errorCode?: string; message?: string }>(ResponseBody ?? answer)].flat();
  const { errorCode = "", message } = reason ?? {};
  if (REFUSALS.includes(Number(StatusCode)) && !ANSWERS_NOTHING.test(errorCode))
    return new RequestFailed("refused", message || UNDONE, answer);
  if (errorCode === "APEX_ERROR") return new RequestFailed("broken off", `APEX_ERROR: ${message}`, answer);
  const hasAnswered = /^[45]/.test(String(StatusCode)) && errorCode !== "UNKNOWN_EXCEPTION";
  return hasAnswered
    ? new RequestFailed("busy", message || UNDONE, answer)
    : new RequestFailed("unheard", message || UNHEARD, answer);
}

function readObject(text: string): { StatusCode?: number | string; ResponseBody?: string } {
  const read = text.startsWith("{") ? KLOR.toObject<object | string>(text) : {};
  return typeof read === "object" ? read : {};
}

export async function checkConnectivity(): Promise<boolean> {
  const answer = await withFallback(connection().createConnectivityRequest().execute({ delay: 0 }), () => undefined);
  return isTrue(answer?.data);
}

/** In the application's window that one alone reaches the org. */
function connection(): typeof Facade {
  const requests = host()?.KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice");
  return (requests?.["Facade"] as typeof Facade | undefined) ?? Facade;
}

/** The address of a query holds what it looks for. */
function withoutValues(url: string): string {
  return decodeURIComponent(url).replace(/'(?:\\.|[^'\\])*'/g, "'***'");
}

function logger() {
  return KLOR.getLoggingService().getLogger();
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("Http", Http);
