import type { Listener } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";

type Method = (this: SyncStep, ...values: unknown[]) => PromiseLike<unknown>;

/**
 * Lets steps of other modules, which are plain scripts, use these methods in their way: they pass a callback or a `Listener`
 * among the arguments, or wait for the answer with `done`. A callback is also called after a failure, without an answer.
 */
export function takeCallbacks<Step extends SyncStep>(step: { prototype: Step }, names: readonly (keyof Step)[]): void {
  const methods = step.prototype as unknown as Record<keyof Step, Method>;
  for (const name of names) {
    const method = methods[name];
    methods[name] = function (...values) {
      const at = values.findIndex((value) => listenerIn(value));
      const [listener] = at < 0 ? [] : values.splice(at, 1);
      const answer = Answer.resolve(method.apply(this, values));
      if (listener) this._guard(() => tell(this, answer, listenerIn(listener)));
      return answer;
    };
  }
}

/** A promise that can be used like a deferred. */
class Answer<Result> extends Promise<Result> {
  done(callback?: (result: Result) => unknown): this {
    this.then(callback, () => undefined);
    return this;
  }

  fail(callback?: (reason: unknown) => unknown): this {
    this.then(undefined, callback);
    return this;
  }

  always(callback?: (result: unknown) => unknown): this {
    this.then(callback, callback);
    return this;
  }
}

function listenerIn(value: unknown): Listener<unknown> | undefined {
  if (typeof value === "function") return { handler: value as Listener<unknown>["handler"] };
  const listener = value as Listener<unknown> | null | undefined;
  return typeof listener?.handler === "function" ? listener : undefined;
}

async function tell(step: SyncStep, answer: PromiseLike<unknown>, listener?: Listener<unknown>): Promise<void> {
  let result: unknown;
  try {
    result = await answer;
  } finally {
    step._tell(listener, result);
  }
}
