/*
 * Checks in which order callbacks run when a deferred settles, what a `then` passes on, and where
 * exceptions end up. Callbacks run synchronously, so the tests can look at the results right after
 * settling; only the one about promises has to wait.
 */
import { describe, expect, it, vi } from "vitest";
import { Deferred, KLOR, withFallback } from "#lib/utils";

describe("a deferred", () => {
  it("calls back at once and in order, with all its values, and settles once", () => {
    const work = KLOR.Deferred<string>();
    const heard: unknown[] = [];
    work.always((...values: unknown[]) => heard.push("always", values)).fail(() => heard.push("fail"));
    work.done((first, second) => heard.push("done", first, second));
    // The first call settles the work, so the reject and the second resolve change nothing, and a
    // callback added afterwards still gets "a".
    work.resolve("a", "b").reject("late").resolve("later");
    work.done((first) => heard.push("after", first));
    expect(heard).toEqual(["always", ["a", "b"], "done", "a", "b", "after", "a"]);
    expect(work.state()).toBe("resolved");
  });

  it("lets a callback's exception out, and still calls the others", () => {
    const work = new Deferred();
    const next = vi.fn();
    work
      .done(() => {
        throw new Error("broken");
      })
      .done(next);
    // The exception reaches the caller of `resolve` only after the remaining callbacks have run.
    expect(() => work.resolve()).toThrow("broken");
    expect(next).toHaveBeenCalledOnce();
  });

  it("goes on as its callback says: like other work, or in its own way with a new value", () => {
    const other = new Deferred<number>();
    const heard: unknown[] = [];
    const resolved = new Deferred<number>().resolve(1);
    // `other` is still pending here, so its reason is heard last, when it is rejected below.
    resolved.then(() => other).fail((reason: unknown) => heard.push(reason));
    resolved.then((value) => value + 1).done((value) => heard.push(value));
    // There is no callback for success, so the 1 passes through unchanged.
    resolved.then(null, () => other).done((value) => heard.push(value));
    const failed = new Deferred<string>().reject("no");
    // @ts-expect-error: a plain value does not mend a failure
    failed.then(null, (reason: string) => `${reason}!`).fail((reason: unknown) => heard.push(reason));
    withFallback(failed, (reason) => `${reason}?`).done((value) => heard.push(value));
    other.reject("refused");
    expect(heard).toEqual([2, 1, "no!", "no?", "refused"]);
  });

  it("leaves nobody waiting for a callback that threw", () => {
    const work = new Deferred();
    const fail = vi.fn();
    work
      .then(() => {
        throw new Error("broken");
      })
      .fail(fail);
    // The deferred behind `then` is rejected before the exception is thrown on, so both its
    // callbacks and the caller of `resolve` learn of the error.
    expect(() => work.resolve()).toThrow("broken");
    expect(fail).toHaveBeenCalledWith(new Error("broken"));
  });

  it("runs every callback on the context that it was settled with", () => {
    const screen = { heard: 0 };
    const hear = function (this: typeof screen) {
      this.heard++;
    };
    new Deferred().resolveWith(screen).done(hear).always(hear).then(hear);
    // The third call comes from `then`, which runs its callback on the first deferred's context
    // too.
    expect(screen.heard).toBe(3);
  });

  it("can be awaited, and follow a promise", async () => {
    await expect(Deferred.of(Promise.resolve(7))).resolves.toBe(7);
    await expect(Deferred.of(Promise.reject(new Error("lost"))).promise()).rejects.toThrow("lost");
  });

  it("shows the outside an outcome that nobody can settle", () => {
    expect(new Deferred().promise()).not.toHaveProperty("resolve");
  });
});
