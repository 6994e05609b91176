import type { Action, Services } from "#container/page/bridge-types";

type Arguments<A> = A extends Action<infer Args, infer _Answer, infer _Failure> ? Args : never;
type Answer<A> = A extends Action<infer _Args, infer Given, infer _Failure> ? Given : never;

/** Asks the container. If it fails, the promise is rejected with the container's reason: a text, or an object with a code. */
export function ask<S extends keyof Services, A extends keyof Services[S] & string>(
  service: S,
  action: A,
  ...args: Arguments<Services[S][A]>
): Promise<Answer<Services[S][A]>> {
  return new Promise((resolve, reject) => {
    nativeBridge.call(service, action, args as never, resolve as never, reject as never);
  });
}

/** The text of a failure, whatever its form. */
export function reasonOf(failure: unknown): string {
  const { message, code } = (failure ?? {}) as { message?: string; code?: number };
  return message ?? (code === undefined ? String(failure) : `code ${code}`);
}
