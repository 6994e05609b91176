/*
 * Checks the helpers of Utils against a started device whose tables are filled with SQL. The tests
 * share that one device and run in order, so rows that one of them inserts are still there for the
 * next. They cover the two ways of passing a callback, the handling of failed queries, and the
 * search for the order behind a conflict.
 */
import { expect, it, vi } from "vitest";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "../testing/start-device.ts";
import { Utils } from "./utils.ts";

const { device } = await startDevice();
for (const statement of emptyDevice()) device.run(statement);
// The apostrophe in the id makes the query below fail or miss the row unless the bound value is
// quoted properly.
device.run(insertInto("ClientSyncConflict", { Id: "001O'Hara", operation: "update" }));

it("answers callbacks with or without an operation before them", async () => {
  const heard = vi.fn();
  await Utils.getSyncConflictCount(heard);
  await Utils.getSyncConflictCount("insert", heard);
  // The single update counts when no operation is given, and not among the inserts. This relies on
  // running before the last test, which adds conflicts.
  expect(heard.mock.calls).toEqual([[{ count: 1 }], [{ count: 0 }]]);
});

it("puts values into queries, and tells who asks of a failure", async () => {
  const query = "SELECT operation FROM ClientSyncConflict WHERE Id = {{id}}";
  expect(await Utils.execQuery({ query, binds: { id: "001O'Hara" } })).toEqual({ operation: "update" });
  const heard = vi.fn();
  // The same failing query shows both contracts: execQuery resolves to undefined and hands the
  // reason to the callback, while executeQuery rejects and hands it false.
  expect(await Utils.execQuery("SELECT nothing", heard)).toBeUndefined();
  await expect(Utils.executeQuery("SELECT nothing", heard)).rejects.toBeTruthy();
  expect(heard.mock.calls).toEqual([[undefined, expect.anything()], [false]]);
});

it("leads from a line that has no page of its own to the order on which it is mended", async () => {
  // Each id reaches the order by another way: the added line through the parent in its log entry,
  // the changed line through its own row, as its logged parent is empty, and the photo through the
  // changed line.
  const [added, changed, photo] = ["a0L_local_1_1", "a0L000000000001EAA", "attach_local_1"];
  const order = "a0W000000000001EAA";
  device.run(
    `INSERT INTO ZAVAZ__Service_Order_Line__c (Id, ZAVAZ__Service_Order__c) VALUES ('${changed}', '${order}')`,
  );
  for (const Id of [added, changed]) device.run(insertInto("ClientSyncConflict", { Id, operation: "update" }));
  device.run(insertInto("ClientSyncLog", { Id: added, operation: "insert", parent_id: order }));
  device.run(insertInto("ClientSyncLog", { Id: changed, operation: "update", parent_id: "" }));
  device.run(insertInto("ClientSyncConflict", { Id: photo, operation: "insert", parent_id: changed }));
  device.run(insertInto("ClientSyncLog", { Id: photo, operation: "insert", parent_id: changed }));
  const conflicts = await Utils.getDetailedSyncConflicts();
  const places = conflicts.map(({ Id, detailId }) => [Id, detailId]);
  expect(places).toEqual(expect.arrayContaining([added, changed, photo].map((id) => [id, order])));
});
