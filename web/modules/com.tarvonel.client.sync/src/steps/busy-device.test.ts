/*
 * Runs whole syncs on a test device that refuses commands containing a chosen text, and checks
 * that one failed read or write neither loses data nor passes for an answer. Some tests then sync
 * again without the refusal and expect the device to catch up. They share one device, opened once,
 * so rows that a test changes stay changed for the tests after it.
 */
import { afterEach, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { ExtensionRunner } from "#lib/api";
import { KLOR } from "#lib/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SyncType } from "../api.ts";
import { SFObjectFieldPopulateExtension } from "../extensions/object-fields.ts";
import { FileLine } from "../testing/file-line.ts";
import { startDevice } from "../testing/start-device.ts";

/**
 * Written into records and stored sync times; a record that still bears it has not been replaced
 * by a download.
 */
const LONG_AGO = "2001-01-01 00:00:00";
const LABOUR = "ZAVAZ__Service_Pricebook_Entry__c";
const MEASURED = "ZAVAZ__SM_IB_Attributes_Template_Instance__c";

const { device } = await startDevice();
new FileLine(device);

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});
// Work left over from one test must end before the next one changes the shared device.
afterEach(() => device.comeToRest());

/** Runs a sync, during which commands that contain `refused` fail. */
async function sync(type: SyncType, refused?: string): Promise<void> {
  device.refused = refused;
  // Listens before the start, so that even an immediate stop is heard.
  const end = device.hears("SYNC_STOPPED");
  device.manager.startSync({ type });
  await end;
  // The refusal holds until the device is at rest, so work that goes on after SYNC_STOPPED meets
  // it too. Only then is it lifted for the next sync.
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
  // The keys are matched by pattern: %PRICE, for example, covers LAST_SYNC_TIME_PRICE.
  device.run(`UPDATE ClientCache SET value = '${LONG_AGO}' WHERE key LIKE '${times}'`);
  const before = outdated();
  // The first sync meets the refusal, the second doesn't. If the first moved the stored time on
  // regardless, the second would take the old rows for current and the count wouldn't fall.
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
  // One remaining row is enough; which rows remain isn't checked.
  expect(device.read(select)).not.toEqual([]);
});

it("calls no first sync a success that could not learn what machines refer to", async () => {
  // Stands in for the runner: performs this one extension directly and answers for others with an
  // empty list.
  const runner = vi.spyOn(ExtensionRunner, "run").mockImplementation((manager, _, parameters) => {
    const isWanted = parameters?.extensionClassName?.endsWith("SFObjectFieldPopulateExtension");
    return KLOR.when(isWanted ? [new SFObjectFieldPopulateExtension().perform(manager, parameters)] : []);
  });
  // Puts the runner back even if the test fails, since later tests sync with it.
  onTestFinished(() => runner.mockRestore());
  await sync("INITIAL", "MAX(local_id)");
  // A failed sync also ends with SYNC_STOPPED, or sync() would never return, so the outcome is
  // read from the stored status.
  expect(await device.synchronizer.getCacheValue("SYNC_STATUS.INITIAL")).toBe("Failed");
});

it("keeps the explorer's own settings when they cannot be taken into a new configuration", async () => {
  device.run("INSERT INTO Configuration (Type, Value) VALUES ('explorer', '{}')");
  await sync("CONFIG", "FROM Configuration WHERE Type <> 'user'");
  // Exactly one row: the settings are neither lost nor doubled.
  expect(device.read("SELECT Value FROM Configuration WHERE Type = 'explorer'")).toHaveLength(1);
});

it.each(["CONFIG", "ONECALLSYNC"] as const)("gives up no picture of documents that %s cannot look up", async (type) => {
  const logos = () => [...device.files.keys()].filter((path) => path.endsWith("_LOGO.png"));
  device.files.delete(logos()[0]!);
  // CONFIG starts with an empty list of missing pictures, ONECALLSYNC with the ids of all
  // documents.
  const missing = type === "CONFIG" ? "'[]'" : "(SELECT json_group_array(Id) FROM Document)";
  device.run(`UPDATE ClientCache SET value = ${missing} WHERE key = 'MISSING_PICTURES'`);
  const failed = vi.fn();
  device.manager.bind("SYNC_FAILED", failed);
  await sync(type, "Document WHERE");
  // A sync that reported failure is repeated as it was. One that reported none must have left
  // enough behind for a ONECALLSYNC to fetch the picture.
  await sync(failed.mock.calls.length > 0 ? type : "ONECALLSYNC");
  await expect.poll(logos).toHaveLength(1);
});

it("keeps the old template of a document until it can read which one is new", async () => {
  const templates = () => device.read("SELECT Id FROM SFAttachments WHERE parent_id IN (SELECT Id FROM SFDocTemplate)");
  const current = templates();
  // The made-up id tells the stored template from the one that a later sync brings.
  device.run("UPDATE SFAttachments SET Id = 'old' WHERE parent_id IN (SELECT Id FROM SFDocTemplate)");
  await sync("CONFIG", "ORDER BY LastModifiedDate");
  expect(templates()).toEqual([{ Id: "old" }]);
  await sync("CONFIG");
  // The new template must replace the old one, not join it.
  expect(templates()).toEqual(current);
});

it("sends a photo even if it cannot count what waits", async () => {
  const [Id, file_path] = ["attach_local_1", "{UploadDirectory}/1.jpg"];
  const { Id: parent_id } = device.read<{ Id: string }>("SELECT Id FROM ZAVAZ__Service_Order__c")[0]!;
  device.files.set(file_path, "a photo");
  // A waiting photo consists of a file, its row here and a log entry; the path and the Id tie them
  // together.
  device.run(insertInto("SFAttachments", { Id, parent_id, name: "1.jpg", file_path, downloaded: "true" }));
  device.run(insertInto("ClientSyncLog", { Id, parent_id, record_type: "attachment", operation: "insert" }));
  await sync("ONECALLSYNC", "SELECT count(1)");
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
});

it("brings what the explorer has freed, also after its locks could not be read", async () => {
  const [Object_Name, name] = ["ZAVAZ__Installed_Product__c", "Outdated"];
  const { Id } = device.read<{ Id: string }>(`SELECT Id FROM ${Object_Name}`)[0]!;
  // Locks one record, then gives it a name by which a later download can be recognised.
  device.run(insertInto("InstallBaseLock", { Id, Object_Name }));
  device.run(`UPDATE ${Object_Name} SET Name = '${name}' WHERE Id = '${Id}'`);
  await sync("ONECALLSYNC");
  // The lock is in force in the first sync, unreadable in this one and gone in the third. That
  // last sync brings the record only if this one hasn't forgotten that it was held back.
  await sync("ONECALLSYNC", "SELECT * FROM InstallBaseLock");
  device.run("DELETE FROM InstallBaseLock");
  await sync("ONECALLSYNC");
  expect(device.read(`SELECT Name AS name FROM ${Object_Name} WHERE Id = '${Id}'`)).not.toEqual([{ name }]);
});

it("takes no refusal to be located for consent because it cannot be read", async () => {
  const consent = "SELECT value FROM ClientCache WHERE key = 'LOCATION_TRACKING_ENABLED'";
  device.run("INSERT INTO ClientCache (key, value) VALUES ('LOCATION_TRACKING_ENABLED', 'DONTALLOW')");
  // With tracking switched on, the stored refusal is what stands against it, so a failed read of
  // it must not count as no refusal.
  device.run("UPDATE MobileDeviceSettings SET value = 'true' WHERE setting_id = 'Enable Location Tracking'");
  await device.synchronizer.refreshSyncSettingValues();
  await sync("LOCATION", "WHERE key = 'LOCATION_TRACKING_ENABLED'");
  expect(device.read(consent)).toEqual([{ value: "DONTALLOW" }]);
});
