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

/** How scripts pass callbacks, mostly as a part of what they ask. */
export interface Callbacks<Values extends unknown[], Reasons extends unknown[] = [reason: string]> {
  context?: unknown;
  onSuccess?(...values: Values): unknown;
  onError?(...reasons: Reasons): unknown;
}

/**
 * A promise that can also be used like a deferred: callbacks run within the call that settles it, or at once if it is settled.
 * A failure of which nobody hears is reported like that of any promise.
 */
export class Answer<Result> extends Promise<Result> implements Outcome<Result> {
  readonly #outcome: Deferred<Result>;
  #guard?: Guard;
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
    return guard ? answer.#guardedBy(guard.bind(owner)) : answer;
  }

  state(): State {
    return this.#outcome.state();
  }

  done(...callbacks: (Callback<Result> | undefined)[]): this {
    this.#outcome.done(...this.#guarded(callbacks));
    return this;
  }

  fail(...callbacks: (Reaction | undefined)[]): this {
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
    this.#isHeard = true;
    const next = super.then(onResolved, onRejected as (reason: unknown) => E) as Answer<R | E>;
    return this.#guard && !onRejected ? next.#guardedBy(this.#guard) : next; // the failure goes on there
  }

  /** Also tells callbacks. By default they get the result, or a text with the reason. */
  tell<Values extends unknown[] = [Result], Reasons extends unknown[] = [string]>(
    callbacks: Callbacks<Values, Reasons> | null | undefined,
    valuesOf = (result: Result) => [result] as unknown[] as Values,
    reasonsOf = (reason: unknown) => [textOf(reason)] as unknown[] as Reasons,
  ): this {
    const { context, onSuccess, onError } = callbacks ?? {};
    if (onSuccess) this.done((result) => onSuccess.apply(context, valuesOf(result)));
    if (onError) this.fail((reason: unknown) => onError.apply(context, reasonsOf(reason)));
    return this;
  }

  #guardedBy(guard: Guard): this {
    this.#guard = guard;
    guard(() => this.#unheard());
    return this;
  }

  /** Ends with the answer, and fails only if nobody else hears of the failure. */
  #unheard(): Outcome {
    const end = new Deferred();
    this.#outcome.done(() => end.resolve());
    super.then(undefined, (reason) => void (this.#isHeard ? end.resolve() : end.reject(reason)));
    return end.promise();
  }

  #guarded<Given extends Reaction>(callbacks: (Given | undefined)[]): Given[] {
    const given = callbacks.filter((callback) => callback !== undefined && callback !== null);
    const guard = this.#guard;
    return guard ? given.map((callback) => ((...values: never[]) => guard(() => callback(...values))) as Given) : given;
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
  const { name, length } = method;
  const answer: Method = function (...values) {
    return Answer.of(method.apply(this, values), this);
  };
  return Object.defineProperties(answer, { name: { value: name }, length: { value: length } });
}

function textOf(reason: unknown): string {
  return reason instanceof Error ? reason.message : String(reason);
}
