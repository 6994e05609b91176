import { afterEach, beforeAll, expect, it } from "vitest";
import type { SyncType } from "../api.ts";
import { startDevice } from "../testing/start-device.ts";

const LONG_AGO = "2001-01-01 00:00:00";
const LABOUR = "ZAVAZ__Service_Pricebook_Entry__c";
const MEASURED = "ZAVAZ__SM_IB_Attributes_Template_Instance__c";

const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});
afterEach(() => device.comeToRest());

/** Commands that contain the text fail meanwhile. */
async function sync(type: SyncType, refused?: string): Promise<void> {
  device.refused = refused;
  const end = device.hears("SYNC_STOPPED");
  device.manager.startSync({ type });
  await end;
  await device.comeToRest();
  device.refused = undefined;
}

it.each([
  ["prices of parts", "PricebookEntry", "%PRICE", "Pricebook2"],
  ["prices of labour", LABOUR, "%PRICE", "WHERE object_name = 'ZAVAZ__Service_Order_Line__c'"],
  ["prices that short syncs have left out", LABOUR, "%PRICE", "WHERE key = 'LAST_SYNC_TIME_PRICE'"],
  ["measurements", MEASURED, "LastDataSyncTime", "ifnull(`ZAVAZ__Top_Level__c`"],
  ["changed files", "Attachment", "%UPDATE", "SELECT Id FROM `Attachment`"],
])("misses no %s because the device could not be read during one data sync", async (_, table, times, refused) => {
  const outdated = () => device.read(`SELECT Id FROM ${table} WHERE LastModifiedDate = '${LONG_AGO}'`).length;
  device.run(`UPDATE ${table} SET LastModifiedDate = '${LONG_AGO}'`);
  device.run(`UPDATE ClientCache SET value = '${LONG_AGO}' WHERE key LIKE '${times}'`);
  const before = outdated();
  await sync("ONECALLSYNC", refused);
  await sync("ONECALLSYNC");
  expect(outdated()).toBeLessThan(before);
});

it.each([
  ["prices of labour", `SELECT Id FROM ${LABOUR}`, "SELECT object_describe FROM TEMP__SFObjectDescribe"],
  ["measurements", `SELECT Id FROM ${MEASURED}`, "ifnull(`ZAVAZ__Top_Level__c`"],
  ["names", "SELECT Id FROM SFRecordName", "INTO `TEMP__SFRecordName`"],
  ["technician", "SELECT key FROM ClientCache WHERE key = 'USER_INFO'", "VALUES ('USER_INFO'"],
])("keeps its %s when a reset cannot bring them", async (_, select, refused) => {
  await sync("INITIAL", refused);
  expect(device.read(select)).not.toEqual([]);
});

it("takes no refusal to be located for consent because it cannot be read", async () => {
  const consent = "SELECT value FROM ClientCache WHERE key = 'LOCATION_TRACKING_ENABLED'";
  device.run("INSERT INTO ClientCache (key, value) VALUES ('LOCATION_TRACKING_ENABLED', 'DONTALLOW')");
  device.run("UPDATE MobileDeviceSettings SET value = 'true' WHERE setting_id = 'Enable Location Tracking'");
  await device.synchronizer.refreshSyncSettingValues();
  await sync("LOCATION", "WHERE key = 'LOCATION_TRACKING_ENABLED'");
  expect(device.read(consent)).toEqual([{ value: "DONTALLOW" }]);
});
