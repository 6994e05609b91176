export type State = "pending" | "resolved" | "rejected";
export type Callback<T = unknown> = (value: T, ...more: unknown[]) => unknown;
/** A callback for a failure. Only the caller knows the types of its values. */
export type Reaction = (...values: never[]) => unknown;

/** The read-only side of a `Deferred`. */
export interface Outcome<T = unknown> extends PromiseLike<T> {
  state(): State;
  done(...callbacks: Callback<T>[]): this;
  fail(...callbacks: Reaction[]): this;
  always(...callbacks: Reaction[]): this;
  /** A failure stays a failure, unless the second callback returns other work: see `withFallback`. */
  then<R = T, E = never>(
    onResolved?: ((value: T, ...more: unknown[]) => R | PromiseLike<R>) | null,
    onRejected?: ((...reasons: never[]) => PromiseLike<E>) | null,
  ): Outcome<R | E>;
  promise(): Outcome<T>;
}

/**
 * Asynchronous work whose callbacks run synchronously, in the order of their registration, inside the call that settles it. It
 * settles once, with any number of values; `await` returns the first.
 */
export class Deferred<T = unknown> implements Outcome<T> {
  #state: State = "pending";
  #context: unknown = this;
  #values: unknown[] = [];
  #waiting: (() => void)[] = [];

  /** Makes a deferred that settles like other work, such as the promise of an `async` function. */
  static of<T>(work: PromiseLike<T>): Deferred<T> {
    const deferred = new Deferred<T>();
    deferred.#follow(work);
    return deferred;
  }

  state(): State {
    return this.#state;
  }

  resolve(...values: [value?: T, ...more: unknown[]]): this {
    return this.#settle("resolved", this, values);
  }

  reject(...values: unknown[]): this {
    return this.#settle("rejected", this, values);
  }

  resolveWith(context: unknown, values: unknown[] = []): this {
    return this.#settle("resolved", context, values);
  }

  rejectWith(context: unknown, values: unknown[] = []): this {
    return this.#settle("rejected", context, values);
  }

  done(...callbacks: Callback<T>[]): this {
    return this.#on("resolved", callbacks as Callback[]);
  }

  fail(...callbacks: Reaction[]): this {
    return this.#on("rejected", callbacks as Callback[]);
  }

  always(...callbacks: Reaction[]): this {
    return this.#on("either", callbacks as Callback[]);
  }

  // biome-ignore lint/suspicious/noThenProperty: a deferred can be awaited
  then<R = T, E = never>(
    onResolved?: ((value: T, ...more: unknown[]) => R | PromiseLike<R>) | null,
    onRejected?: ((...reasons: never[]) => PromiseLike<E>) | null,
  ): Outcome<R | E> {
    const next = new Deferred<R | E>();
    this.done(() => next.#continue(this, onResolved as Callback));
    this.fail(() => next.#continue(this, onRejected as Callback));
    return next.promise();
  }

  promise(): Outcome<T> {
    return new ReadOnlyOutcome(this);
  }

  #settle(state: "resolved" | "rejected", context: unknown, values: unknown[]): this {
    if (this.#state !== "pending") return this;
    this.#state = state;
    this.#context = context;
    this.#values = values;
    this.#callWaiting();
    return this;
  }

  #on(outcome: "resolved" | "rejected" | "either", callbacks: Callback[]): this {
    const call = (callback: Callback) => () => {
      if (outcome === "either" || outcome === this.#state) callback.apply(this.#context, this.#values as [unknown]);
    };
    // many callers pass a callback that may be undefined
    for (const callback of callbacks.filter(Boolean)) {
      if (this.#state === "pending") this.#waiting.push(call(callback));
      else call(callback)();
    }
    return this;
  }

  /** If a callback throws, the caller gets the exception, but the later callbacks still run. */
  #callWaiting(): void {
    for (let call = this.#waiting.shift(); call; call = this.#waiting.shift()) {
      try {
        call();
      } catch (error) {
        this.#callWaiting();
        throw error;
      }
    }
  }

  /** Settles according to the callback of a `then`: like the work that it returns, otherwise like the first deferred. */
  #continue<First>(first: Deferred<First>, callback?: Callback | null): void {
    const state = first.#state as "resolved" | "rejected";
    if (!callback) return void this.#settle(state, first.#context, first.#values);
    let answer: unknown;
    try {
      answer = callback.apply(first.#context, first.#values as [unknown]);
    } catch (error) {
      this.reject(error); // otherwise callers would wait for the answer for ever
      throw error;
    }
    if (isOutcome(answer)) this.#follow(answer);
    else this.#settle(state, this, [answer]);
  }

  #follow(work: PromiseLike<unknown>): void {
    work.then(
      (...values: unknown[]) => void this.#settle("resolved", this, values),
      (...reasons: unknown[]) => void this.#settle("rejected", this, reasons),
    );
  }
}

class ReadOnlyOutcome<T> implements Outcome<T> {
  readonly #deferred: Deferred<T>;

  constructor(deferred: Deferred<T>) {
    this.#deferred = deferred;
  }

  state(): State {
    return this.#deferred.state();
  }

  done(...callbacks: Callback<T>[]): this {
    this.#deferred.done(...callbacks);
    return this;
  }

  fail(...callbacks: Reaction[]): this {
    this.#deferred.fail(...callbacks);
    return this;
  }

  always(...callbacks: Reaction[]): this {
    this.#deferred.always(...callbacks);
    return this;
  }

  // biome-ignore lint/suspicious/noThenProperty: an outcome can be awaited
  then: Outcome<T>["then"] = (onResolved, onRejected) => this.#deferred.then(onResolved, onRejected);

  promise(): this {
    return this;
  }
}

/** Returns the result of the work, or that of the fallback if the work fails. */
export function withFallback<Result, Other>(
  work: PromiseLike<Result>,
  fallback: (reason: unknown) => Other,
): Outcome<Result | Other> {
  return Deferred.of(work).then(undefined, (reason: unknown) => new Deferred<Other>().resolve(fallback(reason)));
}

/** Whether the work succeeds. Never fails itself. */
export function succeeds(work: PromiseLike<unknown>): Outcome<boolean> {
  return withFallback(
    work.then(() => true),
    () => false,
  );
}

/** True for deferreds, their outcomes and native promises. */
export function isOutcome(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | undefined)?.then === "function";
}
