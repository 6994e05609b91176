import { expect, it, vi } from "vitest";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import type { RunState, StepParent } from "../api.ts";
import { startDevice } from "../testing/start-device.ts";
import { SyncStep } from "./sync-step.ts";

type Plain = Record<string, (...values: unknown[]) => { done(callback: (answer: unknown) => void): void }>;

const { device } = await startDevice();
for (const statement of emptyDevice()) device.run(statement);

/** Runs a step of an office's module, and returns how the run has ended. */
async function run(work: (step: Plain) => void): Promise<RunState> {
  const state: RunState = {};
  const setState = (key: string, value: unknown) => Object.assign(state, { [key]: value });
  const parent = { getState: (key?: keyof RunState) => (key ? state[key] : state), setState };
  const completed = vi.fn();
  const step = new SyncStep({ onCompleted: completed }, "Own", parent as unknown as StepParent);
  step.trigger = () => work(step as unknown as Plain);
  step.trigger();
  await vi.waitFor(() => expect(completed).toHaveBeenCalled());
  return state;
}

it("calls back steps that are plain scripts, before it completes them", async () => {
  device.run("INSERT OR REPLACE INTO ClientCache (key, value) VALUES ('greeting', 'Hello')");
  const heard: unknown[] = [];
  await run((step) => {
    step["_getCache"]!("greeting", (answer: unknown) => {
      heard.push(answer);
      step["_getCache"]!("greeting", { handler: (again: unknown) => heard.push(again) });
    });
    step["_getCache"]!("greeting").done((answer) => heard.push(answer));
  });
  expect(heard).toEqual(["Hello", "Hello", "Hello"]);
});

it("also calls back after a failure, and fails the run", async () => {
  const callback = vi.fn();
  device.run("DROP TABLE ClientCache");
  const state = await run((step) => void step["_getCache"]!("greeting", callback));
  expect(callback).toHaveBeenCalledExactlyOnceWith(undefined, expect.any(Error));
  expect(state.FAILED).toBe(true);
});
