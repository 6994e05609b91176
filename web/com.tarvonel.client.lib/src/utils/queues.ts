/** Runs pieces of asynchronous work one after another, or several at a time. */
import { Deferred, isOutcome, type Outcome } from "#lib/utils/deferred";
import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    syncWhen: typeof syncWhen;
    executeUntilDone: typeof executeUntilDone;
    serializeTasks: typeof serializeTasks;
  }
}

/**
 * Work, or a function that starts it. The function gets a deferred that it may settle itself, and the results of the earlier
 * steps.
 */
export type Step = PromiseLike<unknown> | ((own: Deferred, ...results: unknown[]) => PromiseLike<unknown>);

/**
 * Runs steps strictly one after another and resolves with one result for each. A step that fails ends the run, unless `goOn` is
 * set: then its reason is added to the results. A step that throws always ends the run.
 */
function syncWhen(steps: readonly Step[], goOn = false): Outcome<unknown> {
  const run = new Deferred();
  const waiting = Array.isArray(steps) ? [...steps] : [];
  const results: unknown[] = [];

  repeat((next) => {
    const step = waiting.shift();
    if (!step) return void run.resolveWith(run, results);
    const own = new Deferred();
    own.done((...values: unknown[]) => {
      results.push(...values);
      next();
    });
    own.fail((...reasons: unknown[]) => {
      if (!goOn) return void run.reject(...reasons);
      results.push(reasons);
      next();
    });
    let work: PromiseLike<unknown>;
    try {
      work = checked(typeof step === "function" ? step(own, ...results) : step);
    } catch (error) {
      return void run.reject(error);
    }
    work.then(
      (...values: unknown[]) => void own.resolve(firstOf(values)),
      (...reasons: unknown[]) => void (goOn ? own.resolve(firstOf(reasons)) : own.reject(...reasons)),
    );
  });
  return run.promise();
}

function checked(work: unknown): PromiseLike<unknown> {
  if (!isOutcome(work)) throw new TypeError("A piece of asynchronous work has to answer a deferred");
  return work;
}

function firstOf(values: unknown[]): unknown {
  return values.length > 0 ? values[0] : [];
}

export interface Processing<Item> {
  data: readonly Item[];
  process(item: Item): PromiseLike<unknown>;
  onSuccess?(): void;
  /** Called with each failure. If it returns a truthy value, the whole run ends. */
  onError?(reason: unknown): unknown;
  /** How many items may be processed at once; 1 if missing. */
  inParallelProcessCount?: number;
}

/** Processes all items. They are dealt out to lanes in advance; each lane works through its own items one by one. */
function executeUntilDone<Item>(options: Processing<Item>): Deferred<void> {
  const { data, onSuccess, inParallelProcessCount } = options;
  const run = new Deferred<void>().done(() => onSuccess?.());
  const count = inParallelProcessCount || 1;
  const lanes = Array.from({ length: count }, (_, lane) => data.filter((_item, index) => index % count === lane));
  let busy = count;

  for (const lane of lanes) {
    repeat((next) => {
      if (run.state() !== "pending") return;
      if (lane.length === 0) return void (--busy === 0 && run.resolve());
      process(options, lane.shift()!).then(next, (reason: unknown) => {
        if (endsRun(options, reason)) run.reject(reason);
        next();
      });
    });
  }
  return run;
}

/** Processes an item. If `process` throws, the item has failed like any other. */
function process<Item>(options: Processing<Item>, item: Item): PromiseLike<unknown> {
  try {
    return checked(options.process(item));
  } catch (error) {
    return new Deferred().reject(error);
  }
}

/** Whether the caller wants to end the run. If the callback itself throws, the run continues. */
function endsRun<Item>({ onError }: Processing<Item>, reason: unknown): boolean {
  try {
    return Boolean(onError?.(reason));
  } catch (error) {
    KLOR.getLoggingService().getLogger().error(error);
    return false;
  }
}

/**
 * Runs a step each time it calls `again`. This is a loop, since thousands of steps that end at once would overflow the stack if
 * they called each other.
 */
function repeat(step: (again: () => void) => void): void {
  let isDue = false;
  let isRunning = false;
  const again = () => {
    isDue = true;
    if (isRunning) return;
    isRunning = true;
    while (isDue) {
      isDue = false;
      step(again);
    }
    isRunning = false;
  };
  again();
}

/** Creates a queue: `inTurn(work)` starts when all earlier work has ended, whether or not it succeeded. */
export function createQueue(): <Result>(work: () => PromiseLike<Result>) => Promise<Result> {
  let latest: Promise<unknown> = Promise.resolve();
  return (work) => {
    const working = latest.then(work);
    latest = working.catch(() => {}); // the next one starts even if this one fails
    return working;
  };
}

/** Creates a guard against impatient taps: `alone(work)` does nothing while earlier work is still running. */
export function createGuard(): (work: () => PromiseLike<void>) => Promise<void> {
  let isBusy = false;
  return async (work) => {
    if (isBusy) return;
    isBusy = true;
    try {
      await work();
    } finally {
      isBusy = false;
    }
  };
}

let latestTask: Outcome = new Deferred().resolve();

/** Runs the page's tasks one at a time, in the order of the calls. If one fails, the next still starts. */
function serializeTasks(task: () => PromiseLike<unknown>): void {
  const ended = new Deferred();
  const end = () => void ended.resolve();
  const previous = latestTask;
  latestTask = ended;
  previous.always(() => {
    try {
      task().then(end, end);
    } catch (error) {
      end();
      throw error;
    }
  });
}

Object.assign(KLOR, { syncWhen, executeUntilDone, serializeTasks });
