/*
 * Runs mergeEdits with the real merge against a test device, and checks both places that hold a
 * count: the record and its log entry.
 */
import { expect, it, onTestFinished } from "vitest";
import { TestDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/device";
import { merge } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { mergeEdits } from "./merged-edits.ts";

it("keeps a visit that is being counted while a colleague's comes in, and adds that once where the org names the order twice", async () => {
  const [ORDER, VISITS, Id] = ["ZAVAZ__Service_Order__c", "ZAVAZ__Latitude__c", "a0W000000000001AAA"] as const;
  const device = await TestDevice.start();
  onTestFinished(() => device.stop());
  device.fill(ORDER, [{ Id, [VISITS]: 3 }]); // the log knows about two of them
  const values = (visits: number, more = {}) => JSON.stringify({ Id, [VISITS]: visits, ...more });
  const logged = { old_values: values(1, { counted: VISITS }), new_values: values(2) };
  device.fill("ClientSyncLog", [{ Id, operation: "update", ...logged }]);
  // mergeEdits keys the records by Id, so this pair is merged as one.
  const records = [2, 2].map((visits) => ({ Id, [VISITS]: visits }));
  expect(await mergeEdits(records, (edits, record) => merge(edits, record))).toMatchObject({ news: [Id] });
  // The log's own visit (2 - 1) goes on top of the server's 2, which gives 3. The record gains
  // only the log's difference, 3 - 2 = 1, on its 3.
  expect(device.read(`SELECT ${VISITS} AS visits, new_values FROM ${ORDER} JOIN ClientSyncLog USING (Id)`)).toEqual([
    { visits: 4, new_values: values(3) },
  ]);
});
