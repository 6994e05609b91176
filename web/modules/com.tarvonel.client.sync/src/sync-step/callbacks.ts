import { type Listener, tell } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";

type Method = (this: SyncStep, ...values: unknown[]) => PromiseLike<unknown>;

/** Turns a method's answer, and the values that it was called with, into those that a callback gets. */
export type Told = (answer: never, ...values: never[]) => unknown[];

/** Does to methods of a class what `takingCallbacks` does to one. */
export function takeCallbacks<Step extends SyncStep>(
  step: { prototype: Step },
  names: readonly (keyof Step)[],
  told?: Told,
): void {
  const methods = step.prototype as unknown as Record<keyof Step, Method>;
  for (const name of names) methods[name] = takingCallbacks(methods[name], told);
}

/**
 * Lets steps of other modules, which are plain scripts, use a method in their way: they pass a callback or a `Listener` among
 * the arguments, or wait for the answer with `done`, and may write null for what they leave out. A callback is also called
 * after a failure, with the reason as its last value. By default it gets the answer alone.
 */
export function takingCallbacks(method: Method, told: Told = (answer) => [answer]): Method {
  const valuesFor = told as (...values: unknown[]) => unknown[];
  return function (...given) {
    const listener = given.map(listenerIn).find(Boolean);
    const values = given.filter((value) => !listenerIn(value)).map((value) => value ?? undefined);
    const answer = Answer.resolve(method.apply(this, values)) as Answer<unknown>;
    answer.step = this;
    if (listener) {
      const tellAll = (...all: unknown[]) => this._guardOthers(() => tell(this, listener, ...(all as [unknown])));
      this._guardOthers(() => answer)!
        .done((result) => tellAll(...valuesFor(result, ...values)))
        .fail((reason: unknown) => tellAll(...valuesFor(undefined, ...values), reason));
    }
    return answer;
  };
}

/** A promise that can be used like a deferred. In a step, a failure of which the caller doesn't want to hear fails the run. */
export class Answer<Result> extends Promise<Result> {
  step?: SyncStep;
  #isHeard = false;

  done(callback?: (result: Result) => unknown): this {
    this.then(
      (result) => this.#run(() => callback?.(result)),
      (reason) => this.#isHeard || this.#run(() => Promise.reject(reason)),
    );
    return this;
  }

  fail(callback?: (reason: unknown) => unknown): this {
    this.#isHeard = true;
    this.then(undefined, (reason) => this.#run(() => callback?.(reason)));
    return this;
  }

  always(callback?: (result: unknown) => unknown): this {
    return this.done(callback).fail(callback);
  }

  promise(): this {
    return this;
  }

  #run(work: () => unknown): void {
    if (this.step) this.step._guardOthers(work);
    else work();
  }
}

function listenerIn(value: unknown): Listener<unknown> | undefined {
  if (typeof value === "function") return { handler: value as Listener<unknown>["handler"] };
  const listener = value as Listener<unknown> | null | undefined;
  return typeof listener?.handler === "function" ? listener : undefined;
}
