/*
 * Asks the questions that pages put about a single order, such as which orders came earlier,
 * whether it is in conflict or open elsewhere, and which pages show it. Each question goes through
 * `ask` to a test device, which answers from its database or from a test org. All tests share that
 * one device and org. Only the connection, the refused statements and the org's mishaps are reset
 * between tests, while written rows, open records and dropped columns stay. The tests therefore
 * depend on their order.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import {
  CheckIfConflict,
  DownloadRecordOnDemand,
  GetAccountHistory,
  GetOnlineAccountHistory,
  GetOnlineProductHistory,
  GetProductHistory,
  GetRecordAlreadyOpen,
  GetRecordConflicted,
  GetUrlAndParameters,
  GetViewProcesses,
  IsDodRecord,
} from "../../dpxdeliveryoperations.ts";
import { forgetConfiguration } from "../../utils/cache/memory-cache.ts";
import { insertInto } from "../../utils/statements.ts";
import { addOpenRecords } from "../../utils/sync-data/open-records.ts";
import { Data } from "../../utils.ts";
import type { HistoryRow } from "../requests.ts";

const TODAY = "a0W000000000001EAA";

const { org, device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});
// A test may disconnect the device or have statements refused without cleaning up, because this
// runs before the next one.
beforeEach(() => {
  device.isConnected = true;
  device.refused = undefined;
  org.switches.mishaps = [];
});

/**
 * Copies the stored order into a plain object, so that a test can replace single fields, as with
 * `CreatedDate: null`, without touching the record.
 */
const shown = async () => ({ woRecord: { ...(await Data.getRecord({ Id: TODAY, convertPicklists: true })) } });

describe("earlier orders", () => {
  it("are those for the same machine or customer that were closed before", async () => {
    const question = await shown();
    // `toMatchObject` also compares the length of a list, so no other order may appear here.
    expect(await ask(GetProductHistory, question)).toMatchObject([{ name: "WO-00009", productDesc: "Pump leaked." }]);
    expect(await ask(GetAccountHistory, question)).toMatchObject([{ name: "WO-00009" }, { name: "WO-00010" }]);
  });

  it("come from the server, too, and can be downloaded", async () => {
    const found = (await ask(GetOnlineProductHistory, await shown())) as HistoryRow[];
    expect(found).toMatchObject([{ name: "WO-00090", online: "true" }, { name: "WO-00009" }]); // the latest first
    const { Id: recordId } = found[0]!;
    // The empty answer before the download shows that the entry found afterwards comes from the
    // download.
    expect(await ask(IsDodRecord, { recordId })).toEqual([]);
    await ask(DownloadRecordOnDemand, { data: { recordId, objectName: "ZAVAZ__Service_Order__c" } });
    expect(await ask(IsDodRecord, { recordId })).toHaveLength(1);
    expect(await Data.getRecord({ Id: recordId })).toMatchObject({ Name: "WO-00090" });
  });

  it("are all those of the machine for an order that hasn't been sent", async () => {
    const { woRecord } = await shown();
    // Without a creation date there is no "before", so the orders of the machine aren't limited by
    // time.
    const isUnsent = { woRecord: { ...woRecord, CreatedDate: null } };
    expect(await ask(GetProductHistory, isUnsent)).toContainEqual(expect.objectContaining({ name: "WO-00009" }));
    expect(await ask(GetOnlineProductHistory, isUnsent)).toContainEqual(expect.objectContaining({ name: "WO-00009" }));
  });

  it("are none on the server for a machine that it doesn't know yet", async () => {
    const { woRecord } = await shown();
    // The server can't know an id that was made on the device. The answer is a plain empty list,
    // not a failure.
    const isNew = { woRecord: { ...woRecord, ZAVAZ__Component__c: "a1P_local_1_1" } };
    expect(await ask(GetOnlineProductHistory, isNew)).toEqual([]);
  });

  it("tell whether they are missing for want of a connection", async () => {
    const question = await shown();
    // The server refuses while the device is connected, so the failure must not be blamed on the
    // connection.
    org.switches.mishaps = [{ kind: "forbidden", on: "Component__c" }];
    expect(await ask(GetOnlineProductHistory, question)).toMatchObject({
      isSuccess: false,
      isConnectivityError: false,
    });
    device.isConnected = false;
    expect(await ask(GetOnlineAccountHistory, question)).toEqual({ isSuccess: false, isConnectivityError: true });
  });
});

it("says why a record can't be downloaded", async () => {
  const data = { recordId: "a0W000000009999EAA", objectName: "ZAVAZ__Service_Order__c" };
  // Unlike the online history, which returns its failure as an answer, a failed download rejects.
  await expect(ask(DownloadRecordOnDemand, { data })).rejects.toMatchObject({ isSuccess: false });
});

it("tells a conflict from what the server refuses otherwise", async () => {
  const refusal = { Id: TODAY, error_type: "error" } as const;
  device.run(insertInto("ClientSyncConflict", refusal));
  // Pairs the number of entries with the verdict: an entry of the type "error" counts, giving [1,
  // false], but only "conflict" gives [1, true].
  const state = async () => [
    (await ask(CheckIfConflict, { recordId: TODAY })).length,
    await ask(GetRecordConflicted, { recordId: TODAY }),
  ];
  expect(await state()).toEqual([1, false]);
  device.run("UPDATE ClientSyncConflict SET error_type = 'conflict'");
  expect(await state()).toEqual([1, true]);
});

it("knows a record that another page works on, and the checklist that a page is about", async () => {
  addOpenRecords("another page", [TODAY, "checklist"]);
  const isOpen = (recordId: string, targetId?: string) =>
    ask(GetRecordAlreadyOpen, { recordId, additionalInfo: { targetId } });
  // A `targetId` takes precedence over the record: "x" with the open "checklist" is true, while
  // the open TODAY with "y" is false.
  expect(await Promise.all([isOpen(TODAY), isOpen("x"), isOpen("x", "checklist"), isOpen(TODAY, "y")])).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

it("finds the pages that show a record", async () => {
  const pages = await ask(GetViewProcesses, { record: { Id: TODAY } });
  expect(pages.map(({ process_name }) => process_name)).toEqual(["Work order", "Visit details"]);
});

it("tells what a step of a wizard calls, and with what", async () => {
  // Parameters come as configured: "Name" stays the name of a field and isn't replaced by the
  // order's value.
  expect(await ask(GetUrlAndParameters, { processId: "CA_PAGE" })).toEqual({
    urlData: { customUrl: "https://customers.demo.example/orders", class_name: "", method_name: "" },
    customUrlParams: [
      { name: "order", value: "Name", type: "Field Name" },
      { name: "from", value: "device", type: "Value" },
    ],
  });
});

const NO_CALL = { urlData: {}, customUrlParams: [] };

// The questions are functions, so that they are asked only once the refusal is set. The first
// entry is a condition instead of a table, since `shown` must still read the order. The conflict
// entry from the earlier test is still stored, so [] and false result from the refusal.
it.each<[string, () => PromiseLike<unknown>, unknown]>([
  ["`ZAVAZ__Order_Status__c` = 'Closed'", async () => ask(GetProductHistory, await shown()), []],
  ["ClientDataOnDemand", () => ask(IsDodRecord, { recordId: TODAY }), []],
  ["ClientSyncConflict", () => ask(CheckIfConflict, { recordId: TODAY }), []],
  ["ClientSyncConflict", () => ask(GetRecordConflicted, { recordId: TODAY }), false],
  ["SFProcess", () => ask(GetViewProcesses, { record: { Id: TODAY } }), []],
  ["CustomActionParams", () => ask(GetUrlAndParameters, { processId: "x" }), NO_CALL],
])("answers also when %s can't be read", async (table, question, answer) => {
  device.refused = table;
  expect(await question()).toEqual(answer);
});

it("lists earlier orders also where the office hides their description", async () => {
  // Read before the column disappears, as the question needs the complete order.
  const question = await shown();
  device.run("ALTER TABLE ZAVAZ__Service_Order__c DROP COLUMN ZAVAZ__Problem_Description__c");
  device.run(`UPDATE SFObjectDescribe SET object_describe =
    replace(object_describe, '"name":"ZAVAZ__Problem_Description__c"', '"name":"Other__c"')`);
  // Descriptions are kept in memory, so the changed one would otherwise go unnoticed.
  forgetConfiguration();
  expect(await ask(GetProductHistory, question)).toContainEqual(
    expect.objectContaining({ name: "WO-00009", productDesc: "" }),
  );
});
