/*
 * Checks how work is joined, run in steps, spread over lanes, queued, guarded and delayed by name.
 * Most tests drive the code with deferreds that they settle by hand and compare the outcome on the
 * very next line, so callbacks have to run at once when a deferred settles. Only the promise-based
 * queue and guard are awaited, and the named jobs run on fake timers.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import "#lib/services";
import { createGuard, createQueue, Deferred, KLOR } from "#lib/utils";

const done = (...values: unknown[]) => new Deferred().resolve(...(values as [unknown]));

/** The values that an outcome passes to its callbacks. */
function outcomeOf(work: PromiseLike<unknown>): unknown[] {
  // Filled by the callbacks below, which run during `then` if the work has already ended. Work
  // that is still pending leaves it empty.
  const heard: unknown[] = [];
  work.then(
    (...values: unknown[]) => heard.push("resolved", ...values),
    (...reasons: unknown[]) => heard.push("rejected", ...reasons),
  );
  return heard;
}

describe("joined work", () => {
  // A single outcome passes on all its values, here 1 and 2. Among several items each has one
  // slot: `done(1, 2)` fills its slot with the list [1, 2], and `done()` fills its own with
  // undefined.
  it.each([
    ["nothing", [], ["resolved"]],
    ["one piece, with all its values", [done(1, 2)], ["resolved", 1, 2]],
    ["a plain value", ["text"], ["resolved", "text"]],
    ["several, with one value each", [done(1, 2), "text", done()], ["resolved", [1, 2], "text", undefined]],
  ])("gives the values of %s", (_, items, outcome) => {
    expect(outcomeOf(KLOR.when(items))).toEqual(outcome);
  });

  it("fails with the first failure, while the others go on", () => {
    const slow = new Deferred();
    expect(outcomeOf(KLOR.when([slow, new Deferred().reject("broken", 7), done()]))).toEqual(["rejected", "broken", 7]);
    // Joining cancels nothing: the rejected outcome leaves its other items to their owners.
    expect(slow.state()).toBe("pending");
  });
});

describe("steps one after another", () => {
  it("get the results so far", () => {
    // Answers how many earlier results it was given. The third step resolves without a value,
    // which counts as an empty list, so the last step gets 0, 1 and [] and answers 3.
    const step = vi.fn((_own: Deferred, ...results: unknown[]) => done(results.length));
    expect(outcomeOf(KLOR.syncWhen([step, step, done(), step]))).toEqual(["resolved", 0, 1, [], 3]);
  });

  it("end with a failure, or go on if they may", () => {
    const last = vi.fn(() => done("last"));
    // The two failures take different paths: the first step rejects the deferred it was handed,
    // the second answers another one that is rejected.
    const steps = [(own: Deferred) => own.reject("refused"), () => new Deferred().reject("broken"), last];
    expect(outcomeOf(KLOR.syncWhen(steps))).toEqual(["rejected", "refused"]);
    expect(last).not.toHaveBeenCalled();
    // A step that rejects its own deferred adds all its reasons as a list, hence ["refused"]. If
    // only the answered work fails, its first reason is added bare, hence "broken".
    expect(outcomeOf(KLOR.syncWhen(steps, true))).toEqual(["resolved", ["refused"], "broken", "last"]);
    // Going on covers failed work only. An answer that isn't asynchronous work throws within the
    // run and rejects it in spite of `true`.
    expect(outcomeOf(KLOR.syncWhen([() => "no work" as never], true))[0]).toBe("rejected");
  });

  it("may be many that are done at once", () => {
    // Each of these steps ends while it is being started, so if one called the next directly, the
    // stack would overflow.
    expect(outcomeOf(KLOR.syncWhen(Array(20_000).fill(done())))[0]).toBe("resolved");
  });
});

describe("items over lanes", () => {
  it("are each processed once, and each lane works on one at a time", () => {
    const started: number[] = [];
    const open = new Map<number, Deferred>();
    const onSuccess = vi.fn();
    const process = (item: number) => {
      started.push(item);
      const work = new Deferred();
      open.set(item, work);
      return work;
    };
    // Items are dealt by index modulo 2, so one lane holds 0, 2 and 4 and the other 1 and 3.
    const run = KLOR.executeUntilDone({ data: [0, 1, 2, 3, 4], process, onSuccess, inParallelProcessCount: 2 });
    expect(started).toEqual([0, 1]);
    open.get(1)!.resolve();
    // Without `onError` a failure doesn't end the run. This lane is now empty, but the run stays
    // pending until the other lane is empty too.
    open.get(3)!.reject("ignored");
    expect(started).toEqual([0, 1, 3]);
    // The order matters: item 2 is in `open` only after 0 has ended, and 4 only after 2.
    for (const item of [0, 2, 4]) open.get(item)!.resolve();
    expect([started, onSuccess.mock.calls.length, run.state()]).toEqual([[0, 1, 3, 2, 4], 1, "resolved"]);
  });

  it("stop when a failure is not to be borne", () => {
    const process = vi.fn(() => new Deferred().reject("broken"));
    const onSuccess = vi.fn();
    // With one lane, item 2 would come next, but the rejected run is no longer pending when the
    // lane asks for more, so `process` is called just once.
    const run = KLOR.executeUntilDone({ data: [1, 2], process, onSuccess, onError: () => true });
    expect(outcomeOf(run)).toEqual(["rejected", "broken"]);
    expect([process.mock.calls.length, onSuccess.mock.calls.length]).toEqual([1, 0]);
    expect(outcomeOf(KLOR.executeUntilDone({ data: [], process, onSuccess }))).toEqual(["resolved"]);
  });

  it("may be many that are done at once, and some that can't even be begun", () => {
    const process = vi.fn((item: number) => {
      // A throw becomes a rejected deferred, so the odd items 1 and 3 reach `onError`, which
      // returns undefined and lets the run continue.
      if (item % 2) throw new Error("no such file");
      return done();
    });
    expect(KLOR.executeUntilDone({ data: Array(20_000).fill(0), process }).state()).toBe("resolved");
    const onError = vi.fn();
    expect(KLOR.executeUntilDone({ data: [1, 2, 3], process, onError }).state()).toBe("resolved");
    expect(onError).toHaveBeenCalledTimes(2);
  });

  it("go on when a process answers nothing, and when the listener fails too", () => {
    const onError = vi.fn(() => {
      throw new Error("broken");
    });
    // Answering undefined counts as a failure of the item, so each of the two items reaches the
    // listener. What the listener throws is logged and taken as "don't end".
    const process = vi.fn(() => undefined as never);
    expect(KLOR.executeUntilDone({ data: [1, 2], process, onError }).state()).toBe("resolved");
    expect([process, onError].map(({ mock }) => mock.calls.length)).toEqual([2, 2]);
  });
});

it("tasks take turns, and a failed one lets the next begin", () => {
  const first = new Deferred();
  const second = vi.fn(() => done());
  // The chain of tasks belongs to the module, not to this test. A task that never settled would
  // hold up each later call of `serializeTasks`, so `first` has to end here.
  KLOR.serializeTasks(() => first);
  KLOR.serializeTasks(second);
  expect(second).not.toHaveBeenCalled();
  first.reject();
  expect(second).toHaveBeenCalledOnce();
});

it("keeps a queue going after a failure, and answers each with its own result", async () => {
  const inTurn = createQueue();
  const log: string[] = [];
  const save = (name: string) => async () => {
    log.push(`${name} begins`);
    // Leaves a gap between beginning and end, in which a second piece of work would show up in the
    // log if the two overlapped.
    await Promise.resolve();
    log.push(`${name} ends`);
    if (name === "broken") throw new Error(name);
    return name;
  };
  // Both are handed in before either begins. `allSettled` is needed because the first answer
  // rejects.
  const answers = await Promise.allSettled(["broken", "whole"].map((name) => inTurn(save(name))));
  expect(log).toEqual(["broken begins", "broken ends", "whole begins", "whole ends"]);
  expect(answers).toMatchObject([{ reason: { message: "broken" } }, { value: "whole" }]);
});

it("ignores a second tap until the first is handled, even if that fails", async () => {
  const alone = createGuard();
  const first = new Deferred<void>();
  const second = vi.fn(async () => {});
  // The guard is busy as soon as this call returns, since nothing is awaited before the flag is
  // set.
  const handled = alone(() => first);
  await alone(second);
  expect(second).not.toHaveBeenCalled();
  first.reject("no answer");
  // The guard is freed before `handled` rejects. Waiting for it makes sure that the next call
  // finds the guard free.
  await expect(handled).rejects.toBe("no answer");
  await alone(second);
  expect(second).toHaveBeenCalledOnce();
});

describe("named jobs", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it("run once after a burst, with the method that the context had", () => {
    const screen = {
      name: "Home",
      heard: [] as string[],
      save() {
        // A job leaves the list of waiting jobs before its work runs, so it hears "false" about
        // itself and could plan a new job of the same name.
        this.heard.push(`${this.name} ${KLOR.timer.hasJob("save")}`);
      },
    };
    const replaced = vi.fn();
    KLOR.timer.job("save", 50, replaced);
    vi.advanceTimersByTime(40);
    // Planned at 40 ms, this starts a new delay of 50 ms and is due at 90. At 80 nothing has run,
    // although the first job would have been due at 50.
    KLOR.timer.job("save", 50, screen, "save");
    vi.advanceTimersByTime(40);
    expect([screen.heard, KLOR.timer.hasJob("save")]).toEqual([[], true]);
    vi.advanceTimersByTime(10);
    expect([screen.heard, replaced.mock.calls.length]).toEqual([["Home false"], 0]);
  });

  it("can be called off", () => {
    const work = vi.fn();
    KLOR.timer.job("save", 50, work);
    KLOR.timer.cancelJob("save");
    // Calling off a name that no job has does nothing.
    KLOR.timer.cancelJob("unknown");
    vi.runAllTimers();
    expect(work).not.toHaveBeenCalled();
  });
});
