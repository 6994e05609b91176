import { KLOR } from "#lib/utils/klor";
import { proxy } from "#lib/utils/proxy";

declare module "#lib/utils/klor" {
  interface Klor {
    timer: typeof timer;
    doLater: typeof doLater;
  }
}

const pending = new Map<string, ReturnType<typeof setTimeout>>();

/**
 * Jobs with names that run once. A new job replaces a waiting one of the same name, so that a burst of calls runs only once.
 */
const timer = { job, cancelJob, hasJob: (name: string) => pending.has(name), doLater };

type Method<Context> = ((this: Context) => void) | keyof Context;

function job(name: string, delay: number, work: () => void): void;
function job<Context>(name: string, delay: number, context: Context, work: Method<Context>): void;
function job(name: string, delay: number, first: unknown, second?: unknown): void {
  const work = first && second ? proxy(first, second) : ((second ?? first) as () => void);
  cancelJob(name);
  const handle = setTimeout(() => {
    pending.delete(name);
    work();
  }, delay);
  pending.set(name, handle);
}

function cancelJob(name: string): void {
  clearTimeout(pending.get(name));
  pending.delete(name);
}

/** Runs the function as soon as the current work is done. */
function doLater(work: () => void, context?: unknown): void {
  setTimeout(() => work.call(context), 1);
}

Object.assign(KLOR, { timer, doLater });
