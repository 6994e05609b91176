/*
 * Stores one "user" and one "state" row as JSON, then checks what GetMetadata makes of them.
 */
import { expect, it } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { GetMetadata } from "../operations/get-metadata.ts";

const { device } = await startDevice();

it("leaves out what the office has never set up, and reads numbers and ticks that the org writes as texts", async () => {
  await device.open();
  device.run("DELETE FROM Configuration");
  // As texts, both would mislead: "false" is truthy, so a plain truth test would make the field
  // required.
  const ibPriorityFields = [{ name: "Name", priority: "1", required: "false" }];
  const Value = JSON.stringify({
    actions: null,
    filters: "",
    mappings: [null, { name: "INSPECTED", mappingFields: null }],
    ibPriorityFields,
  });
  device.run(insertInto("Configuration", { Type: "user", Value }));
  // In the office's settings these two names must be lists; in the state they keep their shape,
  // and only null members go.
  const state = { filters: { "Installed only": true }, search: "an office's own" };
  device.run(insertInto("Configuration", { Type: "state", Value: JSON.stringify({ ...state, account: null }) }));
  // Strict equality also fails on a member that is present but undefined.
  expect(await ask(GetMetadata, {})).toStrictEqual({
    filters: [],
    mappings: [{ name: "INSPECTED" }],
    ibPriorityFields: [{ name: "Name", priority: 1, required: false }],
    state,
  });
});
