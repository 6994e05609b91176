import { Answer, Deferred } from "#lib/utils";
import { withPatience } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { type Listener, tell } from "./device-requests.ts";
import type { SyncStep } from "./sync-step.ts";

type Method = (this: SyncStep, ...values: unknown[]) => unknown;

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
 * the arguments, or wait for the answer with `done`, and may write null for what they leave out. By default a callback gets the
 * answer alone. It is also called after a failure, with the reason as its last value, unless a second one follows for that.
 */
export function takingCallbacks(method: Method, told?: Told): Method {
  const valuesFor = told as ((...values: unknown[]) => unknown[]) | undefined;
  return function (...given) {
    const [listener, failed] = given.flatMap((value) => listenerIn(value) ?? []);
    const values = given.filter((value) => !listenerIn(value)).map((value) => value ?? undefined);
    const work = method.apply(this, values);
    const answer = Answer.of(work, this);
    if (!listener) return answer;
    if (failed) answer.fail((reason: unknown) => tell(this, failed, reason));
    Answer.of(work)
      .done((...found) => tell(this, listener, ...(valuesFor?.(found[0], ...values) ?? found)))
      .fail((reason: unknown) => {
        if (!failed) tell(this, listener, ...(valuesFor?.(undefined, ...values) ?? [undefined]), reason);
      });
    return answer;
  };
}

/**
 * Calls a member as offices know it, with a callback as its last value: a step of theirs may have replaced it. It answers with
 * what it returns or, if that is nothing, through the callback, which may never be called.
 */
export async function askMember<Values extends unknown[], Result>(
  step: SyncStep,
  member: (...values: Values) => PromiseLike<Result>,
  ...values: Values
): Promise<Result> {
  const told = new Deferred<Result>();
  const callback = (result: Result, reason?: unknown) => void (reason ? told.reject(reason) : told.resolve(result));
  const answer = Reflect.apply(member, step, [...values, callback]);
  return answer === undefined ? withPatience(told) : answer;
}

function listenerIn(value: unknown): Listener<unknown> | undefined {
  if (typeof value === "function") return { handler: value as Listener<unknown>["handler"] };
  const listener = value as Listener<unknown> | null | undefined;
  return typeof listener?.handler === "function" ? listener : undefined;
}
