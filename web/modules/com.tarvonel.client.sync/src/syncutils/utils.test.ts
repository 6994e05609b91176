/*
 * Checks how `Utils` counts conflicts and runs queries, on a test device started with an org. Both
 * tests read the one conflict that the setup inserts, so a further row there would change the
 * expected counts.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { SyncDevice } from "../testing/sync-device.ts";
import { Utils } from "./utils.ts";

let org: Org;
let device: SyncDevice;

beforeAll(async () => {
  org = await startOrg();
  device = await SyncDevice.start(org);
  for (const statement of emptyDevice()) device.run(statement);
  device.run(insertInto("ClientSyncConflict", { Id: "001O'Hara", operation: "update" }));
});
afterAll(async () => {
  device.stop();
  await org.stop();
});

it("answers callbacks with or without an operation before them", async () => {
  const heard = vi.fn();
  await Utils.getSyncConflictCount(heard);
  await Utils.getSyncConflictCount("insert", heard);
  // The only conflict is an update: it counts when no operation is given, but not among inserts.
  expect(heard.mock.calls).toEqual([[{ count: 1 }], [{ count: 0 }]]);
});

it("puts values into queries, and tells who asks of a failure", async () => {
  // Pasted in unescaped, the apostrophe of this id would end the SQL text early.
  const query = "SELECT operation FROM ClientSyncConflict WHERE Id = {{id}}";
  expect(await Utils.execQuery({ query, binds: { id: "001O'Hara" } })).toEqual({ operation: "update" });
  const heard = vi.fn();
  expect(await Utils.execQuery("SELECT nothing", heard)).toBeUndefined();
  await expect(Utils.executeQuery("SELECT nothing", heard)).rejects.toBeTruthy();
  // On failure `execQuery` resolves to undefined and passes a second argument to the callback,
  // while `executeQuery` rejects after passing just false.
  expect(heard.mock.calls).toEqual([[undefined, expect.anything()], [false]]);
});
