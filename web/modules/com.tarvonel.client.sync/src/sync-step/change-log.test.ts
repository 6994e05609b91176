/*
 * Checks how logged changes become what the server receives, and how its refusals are kept. One
 * device database is opened for all tests, and the hook gives each test fresh state, a new step
 * and three emptied tables. The cases for `valuesForServer` and `inTiers` pass plain objects,
 * while those for `readChanges` and `storeConflict` go through SQL on that database.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { RunState, StepParent } from "../api.ts";
import { startDevice } from "../testing/start-device.ts";
import { readChanges, storeConflict } from "./change-log.ts";
import { inTiers } from "./change-tiers.ts";
import type { ReducedDescribe } from "./described-records.ts";
import { valuesForServer } from "./server-values.ts";
import { SyncStep } from "./sync-step.ts";

const ORDER = "a0W000000000001AAA";
const ACCOUNT = "001000000000001AAA";

let state: RunState;
let step: SyncStep;

const { device } = await startDevice();
for (const statement of emptyDevice()) device.run(statement);

beforeEach(() => {
  state = {};
  // Looks up the variable at each call, so a flag that a test sets after the step was built still
  // counts.
  const getState = (key?: keyof RunState) => (key ? state[key] : state);
  step = new SyncStep({}, "Uploads", { getState } as StepParent);
  for (const table of ["ClientSyncLog", "ClientSyncConflict", "Account"]) device.run(`DELETE FROM ${table}`);
});

describe("what the server is told of a record", () => {
  const describe: ReducedDescribe = {
    name: "Order",
    fields: [
      { name: "Id", type: "id", updateable: false },
      { name: "AccountId", type: "reference", updateable: false },
      { name: "Amount", type: "double", updateable: true },
      { name: "Count", type: "int", updateable: true },
      { name: "Note", type: "string", updateable: true },
      { name: "Total", type: "double", updateable: false },
      { name: "Origin", type: "string", updateable: false, createable: true },
      { name: "CurrencyIsoCode", type: "picklist", updateable: true },
      { name: "Card", type: "encryptedstring", updateable: true },
    ],
  };
  // `Total` can be neither created nor updated and `Extra` isn't in the describe, so no expected
  // result holds them.
  const row = {
    Id: "1",
    AccountId: "local",
    Amount: "",
    Count: 7,
    Note: "",
    Total: 9,
    Origin: "Tablet",
    CurrencyIsoCode: "",
    Card: "****34",
    Extra: "x",
  };
  const remoteIds = { local: ACCOUNT };
  // Empty values decide most of these cases. The empty amount is dropped from a new record,
  // becomes "0.0" among the old values, and goes up as "" only if the change names it. The
  // unchanged card number is missing from both updates.
  it.each([
    [
      "a new one",
      { isInsert: true, remoteIds },
      { Id: "1", AccountId: ACCOUNT, Count: "7", Origin: "Tablet", Card: "****34" },
    ],
    [
      "its values before",
      { isInsert: false, isOld: true },
      { Id: "1", AccountId: "local", Amount: "0.0", Count: "7", Note: "", Card: "****34" },
    ],
    [
      "a note that was emptied",
      { isInsert: false, changed: { Id: "1", Note: "" } },
      { Id: "1", AccountId: "local", Count: "7", Note: "" },
    ],
    [
      "an amount that was emptied",
      { isInsert: false, changed: { Id: "1", Amount: "" } },
      { Id: "1", AccountId: "local", Amount: "", Count: "7", Note: "" },
    ],
  ])("%s", (_, purpose, expected) => {
    expect(valuesForServer(row, describe, purpose)).toEqual(expected);
  });
});

describe("changes", () => {
  it("go to the server after the records that they belong to, also when those refer to each other", () => {
    const records = Object.fromEntries(["H", "L", "A", "X", "Y"].map((Id) => [Id, { Id }]));
    const parents = { L: "H", A: "L", X: "Y", Y: "X" };
    const types = { H: "master", L: "detail", A: "attachment", X: "master", Y: "master" };
    const names = inTiers({ records, parents, types }).map((tier) =>
      Object.fromEntries(Object.entries(tier).map(([type, group]) => [type, Object.keys(group).sort().join("")])),
    );
    // L is a detail beside its header H, whose missing parent keeps both at depth 0. A lies one
    // deeper, since its parent L has a parent itself, and takes L along again as a master. X and Y
    // count each other once before the circle is noticed, so both have depth 1.
    expect(names).toEqual([
      { master: "H", detail: "L", attachment: "" },
      { master: "LXY", detail: "", attachment: "A" },
    ]);
  });

  it("carry only what was changed, when the server merges fields", async () => {
    device.run(insertInto("Account", { Id: ACCOUNT, Name: "Mill", Phone: "1" }));
    // Naming the Id marks the change as complete when fields are merged: only the Id is then read
    // from the row, so "Mill" stays out.
    const new_values = JSON.stringify({ Id: ACCOUNT, Phone: "1" });
    device.run(insertInto("ClientSyncLog", { Id: ACCOUNT, operation: "update", new_values }));
    // A field that isn't updateable would be left out of an update, even if the change names it.
    device.run(
      `UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '"type"', '"updateable":true,"type"')`,
    );
    state.IsFieldMergeEnabled = true;
    const { records, byObject } = await readChanges(step, "update");
    expect(records).toEqual({ [ACCOUNT]: { Id: ACCOUNT, Phone: "1" } });
    expect(byObject["001"]).toEqual(records);
  });
});

it("keeps the latest refusal of a record, about which the technician has to decide anew", async () => {
  const refusal = { Id: [ACCOUNT, ORDER], operation: "update" as const, error_type: "conflict" as const };
  await storeConflict(step, { ...refusal, error_message: "Changed by Ann" });
  // Stands for a technician who insists on their change. That isn't giving it up, so the second
  // refusal clears the flag and replaces the message in the same row.
  device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  await storeConflict(step, { ...refusal, error_message: "Changed by Bob's office" });
  const conflicts = device.read("SELECT Id, error_message, override_flag FROM ClientSyncConflict ORDER BY Id");
  expect(conflicts).toEqual(
    [ACCOUNT, ORDER].map((Id) => ({ Id, error_message: "Changed by Bob's office", override_flag: "" })),
  );
});
