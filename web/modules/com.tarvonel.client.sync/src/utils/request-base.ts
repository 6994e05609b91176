import { BaseObject } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";

/** The result of a one-shot request. The callback gets it first, and then the outcome. */
export type Answer<Data = unknown> = { isSuccess: true; data: Data } | Failure;

/** If one request runs another, its failure holds the whole failure of the inner one as `error`. */
export interface Failure {
  isSuccess: false;
  error: unknown;
}

export type AnswerCallback = (answer: Answer<never>) => void;

/** One question outside any sync. It settles once: resolved with a good answer, rejected with a failure. */
export abstract class RequestBase<Data = unknown> extends BaseObject {
  protected readonly outcome = new Deferred<{ isSuccess: true; data: Data }>();

  constructor(protected readonly callback?: AnswerCallback) {
    super();
  }

  /** Bound, so that it can be passed on as a callback. */
  readonly responseHandler = (data?: Data | null): void => {
    const answer = { isSuccess: true, data: data || ({} as Data) } as const;
    this.callback?.(answer as Answer<never>);
    this.outcome.resolve(answer);
  };

  readonly errorHandler = (error?: unknown): void => {
    const answer: Failure = { isSuccess: false, error: error || {} };
    this.callback?.(answer);
    this.outcome.reject(answer);
  };

  getClientId(): string {
    return `Sync_${Date.now()}_${Math.floor(Math.random() * 1000)}`;
  }

  /** Settles the request with the result of the work, or with the reason why it failed. */
  protected answerWith(work: () => PromiseLike<Data | null | undefined>): Outcome<{ isSuccess: true; data: Data }> {
    void (async () => {
      let data: Data | null | undefined;
      try {
        data = await work();
      } catch (error) {
        return this.errorHandler(error);
      }
      this.responseHandler(data);
    })();
    return this.outcome.promise();
  }
}

KLOR.Package("com.tarvonel.client.sync.syncserviceplugin").Class("RequestBase", RequestBase);
