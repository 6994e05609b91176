/*
 * Stores a configuration with nulls at two depths and checks that the answer of `GetMetadata` has
 * neither of these keys.
 */
import { expect, it } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { GetMetadata } from "./operations/get-metadata.ts";

const { device } = await startDevice();

it("leaves out what the office has never set up", async () => {
  await device.open();
  // The row inserted below is then the only one in the table.
  device.run("DELETE FROM Configuration");
  const Value = JSON.stringify({ actions: null, mappings: [{ name: "INSPECTED", mappingFields: null }] });
  device.run(insertInto("Configuration", { Type: "user", Value }));
  // `toStrictEqual` also fails on keys that are present but undefined, so `actions` and
  // `mappingFields` have to be absent.
  expect(await ask(GetMetadata, {})).toStrictEqual({ mappings: [{ name: "INSPECTED" }], state: {} });
});
