import { KLOR } from "#lib/utils/klor";

type Bound<Args extends unknown[], Result> = (...args: Args) => Result;

declare module "#lib/utils/klor" {
  interface Klor {
    proxy: typeof proxy;
  }
}

/** Binds a function, or a method given by name, to its context. Extra arguments are placed before those of each call. */
export function proxy<Context, Args extends unknown[], Result>(
  context: Context,
  work: (this: Context, ...args: Args) => Result,
): Bound<Args, Result>;
export function proxy(context: unknown, work: unknown, ...first: unknown[]): Bound<unknown[], unknown>;
export function proxy(context: unknown, work: unknown, ...first: unknown[]): Bound<unknown[], unknown> | undefined {
  const method = typeof work === "string" ? (context as Record<string, unknown> | undefined)?.[work] : work;
  if (typeof method !== "function") return undefined;
  return (...args) => method.call(context, ...first, ...args);
}

KLOR.proxy = proxy;
