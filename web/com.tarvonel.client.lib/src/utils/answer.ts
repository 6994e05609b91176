/**
 * How offices' modules, which are plain scripts, wait for our work: with `done`, `fail` and `always`, or with callbacks. Page
 * scripts use this file, too, before there is a `KLOR`.
 */
import { type Callback, Deferred, isOutcome, type Outcome, type Reaction, type State } from "#lib/utils/deferred";

/**
 * An object with this operation does through it what others have written, and waits for it. So a step of a sync notices when
 * that fails.
 */
export const guardOthers = Symbol("guards what others have written");

type Guard = (work: () => unknown) => unknown;

/** In which forms scripts pass callbacks. A failure comes as a text with the reason. */
export type Callbacks<Result> =
  | ((result: Result) => unknown)
  | { context?: unknown; onSuccess?(result: Result): unknown; onError?(reason: string): unknown };

/**
 * A promise that can also be used like a deferred: callbacks run within the call that settles it, or at once if it is settled.
 * A failure of which nobody hears is reported like that of any promise.
 */
export class Answer<Result> extends Promise<Result> implements Outcome<Result> {
  readonly #outcome: Deferred<Result>;
  #guard: Guard = (work) => work();
  #isHeard = false;

  constructor(work: ConstructorParameters<typeof Promise<Result>>[0]) {
    const outcome = new Deferred<Result>();
    const reject = (...reasons: unknown[]) => void outcome.reject(...reasons);
    super((resolvePromise, rejectPromise) =>
      work(
        (result) => {
          resolvePromise(result);
          if (isOutcome(result)) result.then((...values: [Result]) => void outcome.resolve(...values), reject);
          else outcome.resolve(result);
        },
        (reason) => {
          rejectPromise(reason);
          reject(reason);
        },
      ),
    );
    this.#outcome = outcome;
  }

  /** Answers for an object with the outcome of its work. What isn't a promise is known at once. */
  static of<Result>(work: Result | PromiseLike<Result>, owner?: object): Answer<Result> {
    const answer = new Answer<Result>((resolve) => resolve(work));
    const { [guardOthers]: guard } = (owner ?? {}) as { [guardOthers]?: Guard };
    if (guard) {
      answer.#guard = guard.bind(owner);
      answer.#guard(() => answer.#unheard());
    }
    return answer;
  }

  state(): State {
    return this.#outcome.state();
  }

  done(...callbacks: Callback<Result>[]): this {
    this.#outcome.done(...this.#guarded(callbacks));
    return this;
  }

  fail(...callbacks: Reaction[]): this {
    if (callbacks.some(Boolean)) this.catch(() => {});
    this.#outcome.fail(...this.#guarded(callbacks));
    return this;
  }

  always(...callbacks: Reaction[]): this {
    return this.done(...(callbacks as Callback[])).fail(...callbacks);
  }

  promise(): this {
    return this;
  }

  // biome-ignore lint/suspicious/noThenProperty: it is a promise
  override then<R = Result, E = never>(
    onResolved?: ((result: Result) => R | PromiseLike<R>) | null,
    onRejected?: ((reason: never) => E | PromiseLike<E>) | null,
  ): Answer<R | E> {
    this.#isHeard ||= Boolean(onRejected);
    return super.then(onResolved, onRejected as (reason: unknown) => E) as Answer<R | E>;
  }

  /** Also tells these callbacks. */
  tell(callbacks?: Callbacks<Result> | null): this {
    if (typeof callbacks === "function") return this.done(callbacks);
    const { context, onSuccess, onError } = callbacks ?? {};
    if (onSuccess) this.done((result) => onSuccess.call(context, result));
    if (onError) this.fail((reason: unknown) => onError.call(context, textOf(reason)));
    return this;
  }

  /** Fails only if nobody else hears of the failure. */
  async #unheard(): Promise<void> {
    await super.then(undefined, (reason) => this.#isHeard || Promise.reject(reason));
  }

  #guarded<Given extends Reaction>(callbacks: Given[]): Given[] {
    const given = callbacks.filter(Boolean);
    return given.map((callback) => ((...values: never[]) => this.#guard(() => callback(...values))) as Given);
  }
}

type Method = (this: object, ...values: unknown[]) => unknown;

const AsyncFunction = (async () => {}).constructor;
const answering = new WeakSet<object>();

/** Lets others wait in their way for all `async` methods of a class, also for those that it inherits. */
export function answerOthers(declared: { prototype: object }): void {
  for (const first of [declared, declared.prototype]) {
    for (let place = first; place && !answering.has(place); place = Object.getPrototypeOf(place)) {
      answering.add(place);
      for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(place))) {
        if (value instanceof AsyncFunction)
          Object.defineProperty(place, name, { value: answeringMethod(value as Method) });
      }
    }
  }
}

function answeringMethod(method: Method): Method {
  return function (...values) {
    return Answer.of(method.apply(this, values), this);
  };
}

function textOf(reason: unknown): string {
  return reason instanceof Error ? reason.message : String(reason);
}
