/*
 * Checks when DataSync starts a sync itself and when it first asks Ferrodesk to send its records.
 * The table SyncDependentLog decides this: ids in it that aren't the explorer's own have to be
 * sent by Ferrodesk. The two mocks stand for both ways, and goOn plays Ferrodesk's answer.
 */
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { APPLICATION_CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { DataSync } from "./data-sync.ts";

const MACHINE = "a0I000000000001EAA";

const { device } = await startDevice();
beforeAll(() => device.open());

let sync: DataSync;
const [startSync, invokeFDSync] = [vi.fn(), vi.fn(async () => true)];

// A new DataSync for each test, so no sync is left waiting from the one before. Clearing the mocks
// keeps invokeFDSync answering true.
beforeEach(() => {
  device.run("DELETE FROM SyncDependentLog");
  vi.clearAllMocks();
  sync = new DataSync({ startSync, invokeFDSync });
});

/**
 * Adds one row for each id, in order. The position serves as the field name, so an id given twice
 * makes two different rows.
 */
const refer = (...ids: string[]) => {
  for (const [position, local_id] of ids.entries()) {
    device.run(
      insertInto("SyncDependentLog", { local_id, parent_record_id: MACHINE, parent_field_name: `${position}` }),
    );
  }
};

it("starts at once when all records that are referred to are the explorer's own", async () => {
  refer(MACHINE);
  await sync.start();
  expect([startSync.mock.calls, invokeFDSync.mock.calls]).toEqual([[["incremental", { isAutomatic: false }]], []]);
});

it("lets Ferrodesk send its new records first, and goes on without them when it won't", async () => {
  sync.goOn(); // has no effect, since no sync is waiting
  refer("a0W_local_1_2", "a0W_local_1_1", "a0W_local_1_2", MACHINE);
  await sync.start();
  // One call with one list: the machine's id is left out, while the order and the repeated id
  // stay.
  expect(invokeFDSync.mock.calls).toEqual([[["a0W_local_1_2", "a0W_local_1_1", "a0W_local_1_2"]]]);
  expect(startSync).not.toHaveBeenCalled();
  const awaited = { a0W_local_1_1: "A value is missing" };
  sync.goOn(false, awaited);
  // The waiting sync has already been started, so a second answer must not start another.
  sync.goOn();
  expect(startSync).toHaveBeenCalledExactlyOnceWith("incremental", { isAutomatic: false, awaited });
  // Holds for one call only. With false there is no answer to wait for, so the sync starts at once
  // and marks both ids as awaited, the repeated one once.
  invokeFDSync.mockResolvedValueOnce(false); // Ferrodesk can't be reached
  await sync.start();
  expect(startSync).toHaveBeenLastCalledWith("incremental", {
    isAutomatic: false,
    awaited: { a0W_local_1_1: APPLICATION_CLOSED, a0W_local_1_2: APPLICATION_CLOSED },
  });
  invokeFDSync.mockClear();
  // The rows still refer to Ferrodesk's records, yet an automatic sync goes ahead without asking
  // and without listing them.
  await sync.start(true); // would open Ferrodesk's window
  expect(startSync).toHaveBeenLastCalledWith("incremental", { isAutomatic: true });
  expect(invokeFDSync).not.toHaveBeenCalled();
});
