import { expect, it } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startOrg } from "#org/org";
import { ORDER, WorkingDevice } from "../upload/testing/working-device.ts";
import "../upload.ts";
import "../purge.ts";

const STEPS = [
  ["SyncGetEventsPurge", "SyncGetDownloadCriteriaPurge", "SyncGetAdvDownloadCriteriaPurge", "SyncGetPriceDataPurge"],
  ["SyncCleanUpSelect"],
  ["DataPurge"],
];

it("keeps what the server still lists, however old it is", async () => {
  const org = await startOrg();
  const device = await WorkingDevice.start(org);
  const idsIn = (table: string) => device.read(`SELECT Id FROM ${table} ORDER BY Id`);
  const [accounts, orders] = [idsIn("Account"), idsIn(ORDER)];
  device.device.run(insertInto("MobileDeviceSettings", { setting_id: "PURGE_REC_OLDER_THAN", value: "30" }));
  device.device.run(insertInto("Account", { Id: "001000000000999AAA", Name: "Of former days" }));
  for (const table of ["Account", ORDER])
    device.device.run(`UPDATE ${table} SET LastModifiedDate = '2020-01-01 08:00:00'`);

  expect(await device.sync(STEPS, "PURGE")).toBe(true);
  expect([idsIn("Account"), idsIn(ORDER)]).toEqual([accounts, orders]);
  device.stop();
  await org.stop();
});
