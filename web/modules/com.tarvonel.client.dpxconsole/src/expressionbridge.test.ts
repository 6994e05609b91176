/*
 * Checks when a stored snippet's caller gets its answer, and which one: the value given to
 * `$RETURN`, or the unchanged context "as it was" after a minute of silence. `run` starts a
 * snippet and collects its answers, a fake application takes the messages, and fake timers move
 * the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { AbstractApplication } from "#lib/api";
import "#modules/com.tarvonel.client.runtime/src/jsee";
import "./expressionbridge.ts";
import type { MessageOptions } from "./impl/messages.ts";

/**
 * Both lists outlive a test, so a later test empties the one it checks.
 */
const answers: unknown[] = [];
const questions: MessageOptions[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  const ui = { showMessage: (message: MessageOptions) => void questions.push(message) };
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), {
    // This only stores the message, so a test decides when the technician answers by calling the
    // stored handler.
    getApplicationMessageUIHandler: () => ui,
  });
});
afterEach(() => void vi.useRealTimers());

const run = (snippet: string) => $EXPR.KLOREvalExpression(snippet, "as it was", (value) => void answers.push(value));

it("goes on without a snippet that never answers, and hears it no more", () => {
  run("$EXPR.showMessage({ handler: $RETURN })");
  vi.advanceTimersByTime(600_000); // the technician is on the telephone
  expect(answers).toEqual([]);
  // Ten minutes have passed without the fallback, since an open question suspends the limit of
  // 60,000 ms.
  questions[0]!.handler!("ok");
  expect(answers).toEqual(["ok"]);

  // Without options, reading `buttons` throws before a question is noted, so nothing holds up the
  // time limit of the next snippet.
  run("$EXPR.showMessage()"); // there is nothing to show, and so nobody to wait for
  run("$EXPR.later = $RETURN");
  vi.advanceTimersByTime(60_000);
  ($EXPR as unknown as { later(value: unknown): void }).later("too late");
  expect(answers).toEqual(["ok", "as it was", "as it was"]);
});

it("goes on without a snippet that never answers also after an office's own box has answered a message at once", () => {
  answers.length = 0;
  // The handler runs before `showMessage` returns. The snippet passes no handler of its own, so
  // `$RETURN` is never called and the time limit has to end the wait.
  const ui = { showMessage: ({ handler }: MessageOptions) => handler!("OK") };
  Object.assign(AbstractApplication.currentApp!, { getApplicationMessageUIHandler: () => ui });
  run("$EXPR.showMessage({})");
  vi.advanceTimersByTime(60_000);
  expect(answers).toEqual(["as it was"]);
});

it("still hears a snippet that a phone's sleep has interrupted", () => {
  answers.length = 0;
  run("$EXPR.later = $RETURN");
  // Timers that are started meanwhile don't run, so a limit that grants more time on expiry leaves
  // the snippet waiting.
  vi.runOnlyPendingTimers(); // the time limit that expired during the sleep
  ($EXPR as unknown as { later(value: unknown): void }).later("priced");
  expect(answers).toEqual(["priced"]);
});

it.each(["null", "[]", "'OK'"])(
  "shows messages that can be closed, also where a snippet names %s as buttons",
  (buttons) => {
    questions.length = 0;
    run(`$EXPR.showMessage({ buttons: ${buttons} })`);
    vi.runOnlyPendingTimers();
    // `null` counts as an empty list, which is replaced by OK, and the single 'OK' is wrapped in a
    // list.
    expect(questions[0]?.buttons).toEqual(["OK"]);
  },
);
