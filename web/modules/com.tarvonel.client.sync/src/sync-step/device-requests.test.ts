/*
 * Checks against a started device how a failed statement ends: runSql rejects and marks the run as
 * failed, while the reads meant for other modules come back empty and leave FAILED unset.
 */
import { beforeEach, expect, it } from "vitest";
import { sql } from "#lib/utils/sql";
import type { RunState, StepParent } from "../api.ts";
import { startDevice } from "../testing/start-device.ts";
import { tryToReadAll, tryToReadRecord } from "./described-records.ts";
import { runSql } from "./device-requests.ts";
import { SyncStep } from "./sync-step.ts";

let state: RunState;
let step: SyncStep;

await startDevice();

beforeEach(() => {
  // Each test gets a new object, since one test sets FAILED and the other expects it unset.
  state = {};
  const setState = (key: string, value: unknown) => Object.assign(state, { [key]: value });
  step = new SyncStep({}, "Downloads", { getState: () => undefined, setState } as unknown as StepParent);
});

it("fails the run if one of our steps can't read, so that nothing looks as if it weren't there", async () => {
  await expect(runSql(step, sql`SELECT Id FROM Missing__c`)).rejects.toThrow("SELECT Id FROM Missing__c");
  expect(state.FAILED).toBe(true);
});

it("answers with nothing if a step of an office's module can't read, and takes its texts", async () => {
  expect(await tryToReadAll(step, "Missing__c")).toEqual([]);
  expect(await tryToReadRecord(step, "Missing__c", "1")).toBeUndefined();
  // The cast passes plain text where the type asks for Sql.
  expect(await runSql(step, "SELECT 1 AS one" as never)).toEqual([{ one: 1 }]);
  expect(state.FAILED).toBeUndefined();
});
