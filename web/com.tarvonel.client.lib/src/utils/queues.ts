/** Runs pieces of asynchronous work in an order: one after another, or several side by side. */
import { Deferred, isOutcome, type Outcome } from "#lib/utils/deferred";
import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    syncWhen: typeof syncWhen;
    executeUntilDone: typeof executeUntilDone;
    serializeTasks: typeof serializeTasks;
  }
}

/** Gets a deferred that it may settle itself, and the results so far. */
export type Step = PromiseLike<unknown> | ((own: Deferred, ...results: unknown[]) => PromiseLike<unknown>);

/**
 * Runs steps strictly one after another and resolves with one result for each. A step that fails ends the run, unless
 * `goOn` is set: then its reason stands among the results. A step that throws ends the run in either case.
 */
function syncWhen(steps: readonly Step[], goOn = false): Outcome<unknown> {
  const run = new Deferred();
  const waiting = Array.isArray(steps) ? [...steps] : [];
  const results: unknown[] = [];

  const next = () => {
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
    try {
      const work = typeof step === "function" ? step(own, ...results) : step;
      if (!isOutcome(work)) throw new TypeError("A step has to answer a deferred");
      work.then(
        (...values: unknown[]) => void own.resolve(values.length > 0 ? values[0] : []),
        (...reasons: unknown[]) => void (goOn ? own.resolve(reasons[0]) : own.reject(...reasons)),
      );
    } catch (error) {
      run.reject(error);
    }
  };
  next();
  return run.promise();
}

export interface Processing<Item> {
  data: readonly Item[];
  process(item: Item): PromiseLike<unknown>;
  onSuccess?(): void;
  /** Hears of each failure; an answer that counts as true ends the whole run. */
  onError?(reason: unknown): unknown;
  /** How many items may be under way at once; 1 if nothing is said. */
  inParallelProcessCount?: number;
}

/** Feeds items to a process. Each lane takes its items in their order and works on one at a time. */
function executeUntilDone<Item>(options: Processing<Item>): Deferred<void> {
  const { data, onSuccess, onError } = options;
  const run = new Deferred<void>();
  const lanes = Array.from(
    { length: options.inParallelProcessCount || 1 },
    (_, lane, count = options.inParallelProcessCount || 1) => data.filter((_item, index) => index % count === lane),
  );
  let busy = lanes.length;

  const advance = (lane: Item[]) => {
    if (run.state() !== "pending") return;
    if (lane.length > 0) {
      options.process(lane.shift()!).then(
        () => advance(lane),
        (reason: unknown) => {
          if (onError?.(reason)) run.reject(reason);
          advance(lane);
        },
      );
    } else if (--busy === 0) {
      onSuccess?.();
      run.resolve();
    }
  };
  lanes.forEach(advance);
  return run;
}

let latestTask: PromiseLike<unknown> = new Deferred().resolve();

/** Lets one task of the page run at a time, in the order of asking; a failed one lets the next begin. */
function serializeTasks(task: () => PromiseLike<unknown>): void {
  const done = new Deferred();
  const finish = () => void done.resolve();
  const start = () => {
    task().then(finish, finish);
  };
  latestTask.then(start, start);
  latestTask = done;
}

Object.assign(KLOR, { syncWhen, executeUntilDone, serializeTasks });
