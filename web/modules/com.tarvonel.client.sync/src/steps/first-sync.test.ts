/*
 * Runs syncs of a test device against a test org and checks what they leave in the device's
 * database. The tests share one device and one org, and nothing here resets the two in between, so
 * a test starts with the rows, cache entries and sync times that earlier ones have left, and their
 * order matters. Typically a test spoils local rows with SQL, or has the server misbehave through
 * `org.switches.mishaps`, then awaits `sync` and reads the tables again. A few tests call an
 * extension directly, without a whole sync.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { allDialects } from "#org/switches/dialects";
import type { RequestState, StepGroup, SyncType } from "../api.ts";
import { InstallBaseExtension, PurgeGrvTechnicalAttributeRelatedRecords } from "../extensions.ts";
import { SyncStep } from "../sync-step.ts";
import { SYNCS } from "../syncs.ts";
import { Office } from "../testing/office.ts";
import { startDevice } from "../testing/start-device.ts";

const ATTRIBUTES = "ZAVAZ__SM_Product_Attributes__c";
const TEMPLATES = "ZAVAZ__SM_Attributes_Template__c";

const { org, device } = await startDevice();

beforeAll(async () => {
  org.switches.pageSize = 100; // so that everything comes in several pages
  org.switches.dialects = allDialects;
  await device.open();
  await device.readMetadata();
});

/**
 * Takes the first column of each row, so that a result compares with a plain list. A select of `*`
 * will do where only the number of rows counts.
 */
const column = (select: string) => device.read(select).map((row) => Object.values(row)[0]);

async function sync(type: SyncType, eventConfig?: StepGroup[]): Promise<void> {
  // Listening has to begin before the start, or a run that stops at once would be missed and the
  // wait would not end. The event also comes after failed runs, so returning from here does not
  // mean success: tests that care read `SYNC_STATUS` or the tables.
  const end = device.hears("SYNC_STOPPED");
  device.manager.startSync({ type, eventConfig });
  await end;
}

// A count of 0 shows that something is absent. With pages of 100, the 412 products are spread over
// five, so a lost page would show in the count.
it.each([
  ["appointments", "SELECT Id FROM Event", 10],
  ["none that was withdrawn", "SELECT Id FROM Event WHERE Id = '00U000000000010EAA'", 0],
  ["the records that appointments are about", "SELECT Name FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00001'", 1],
  ["records by criteria", "SELECT Id FROM Product2", 412],
  ["checklists", "SELECT Id FROM ZAVAZ__Checklist__c", 3],
  ["installed products", "SELECT Id FROM ZAVAZ__Installed_Product__c", 7],
  ["what was measured at them", "SELECT Id FROM ZAVAZ__SM_IB_Attributes_Template_Instance__c", 1],
  [
    "short ids of events in their long form",
    "SELECT Id FROM ZAVAZ__KLOR_Event__c WHERE length(ZAVAZ__WhatId__c) = 15",
    0,
  ],
  ["what prices are worked out from", "SELECT Id FROM ZAVAZ__Service_Contract__c", 1],
  ["settings", "SELECT setting_id FROM MobileDeviceSettings WHERE setting_id = 'IPAD018_SET016'", 1],
  [
    "the fields of objects",
    "SELECT label FROM SFObjectField WHERE object_api_name = 'Account' AND api_name = 'Name'",
    1,
  ],
  ["quick ways to often asked rows", "SELECT name FROM sqlite_master WHERE name = 'SFObjectField__1'", 1],
  ["nothing that was only for the sync", "SELECT name FROM sqlite_master WHERE name LIKE 'TEMP%'", 0],
])("brings %s", (_, select, expected) => expect(column(select)).toHaveLength(expected));

it("has noted from when on it must ask for changes", async () => {
  expect(await Cache.readFromDBCache("LAST_SYNC_TIME_UPDATE")).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);
});

it("follows changes of the installed base with each data sync, around what waits here", async () => {
  const MACHINE = "a0I000000000001EAA";
  const names = () => column("SELECT Name FROM ZAVAZ__Installed_Product__c ORDER BY Name");
  const before = names();
  device.run(`UPDATE ZAVAZ__Installed_Product__c SET ZAVAZ__Status__c = 'Removed' WHERE Id = '${MACHINE}'`);
  // The log entry makes the status an edit of the technician's. Without it, the download could
  // rightly replace the status with the server's.
  device.run(`INSERT INTO ClientSuccSyncLog (Id, operation, record_type, change_type, new_values)
    VALUES ('${MACHINE}', 'update', 'master', 'client', '{"Id":"${MACHINE}","ZAVAZ__Status__c":"Removed"}')`);
  org.happen("a machine gets another number");
  org.happen("a part of a machine is scrapped");
  // Runs just the last eight step groups of a data sync, so adding groups at the end of that list
  // changes what is tested here. The clone keeps the run from altering the shared `SYNCS`.
  await sync("ONECALLSYNC", structuredClone(SYNCS.ONECALLSYNC!.slice(-8)));
  // The renamed machine still counts and the scrapped part does not, which makes one name fewer.
  // The row below must combine the server's new name with the status set here.
  expect(names()).toHaveLength(before.length - 1);
  expect(
    device.read(`SELECT Name, ZAVAZ__Status__c AS status FROM ZAVAZ__Installed_Product__c WHERE Id = '${MACHINE}'`),
  ).toEqual([{ Name: "FM-20 No. 1099", status: "Removed" }]);
});

it("takes a task away that has gone to a colleague, and none when the server gives no answer", async () => {
  const tasks = () => column("SELECT Id FROM Task ORDER BY Id");
  const [task, ...others] = tasks();
  // The text is sought in the encoded request, hence `%20`. With `times: 1` the mishap is used up
  // by the first match.
  org.switches.mishaps = [{ kind: "nothing to say", on: "FROM%20Task", times: 1 }];
  await sync("ONECALLSYNC");
  // The empty list of mishaps proves that the question about tasks was really asked and left
  // unanswered. Otherwise the unchanged tasks would prove nothing.
  expect([tasks(), org.switches.mishaps]).toEqual([[task, ...others], []]);
  // This time the server does answer, and its answer lacks the task because it has another owner.
  // Only then may the row go.
  await (await Office.open(org)).change("Task", { Id: String(task), OwnerId: "005000000000003AAA" });
  await sync("ONECALLSYNC");
  expect(tasks()).toEqual(others);
});

it("leaves no appointment without its order while a data sync goes on, or waits for a connection", async () => {
  const withShortId = () => column("SELECT Id FROM ZAVAZ__KLOR_Event__c WHERE length(ZAVAZ__WhatId__c) = 15");
  await (await Office.open(org)).change("ZAVAZ__KLOR_Event__c", { Id: "a0E000000000001EAA", Name: "Visit" });
  const seen: unknown[][] = [];
  // Looks into the database in the middle of the sync, at the moment when prices are about to be
  // requested. A check after the end would not notice short ids that were there for a while.
  const look = ({ data }: { data?: unknown }) => {
    if ((data as RequestState).requestEventName === "PRICE_CALC_DATA") seen.push(withShortId());
  };
  device.manager.bind("SYNC_EVENT_REQUEST_STARTED", look);
  await sync("ONECALLSYNC");
  device.manager.unbind("SYNC_EVENT_REQUEST_STARTED", look);
  // The new name shows that the event did come down in this sync, so the look above had something
  // to find.
  expect(column("SELECT Name FROM ZAVAZ__KLOR_Event__c")).toContain("Visit");
  // If the price request had never started, `seen[0]` would be undefined and this would fail, too.
  expect(seen[0]).toEqual([]);
});

it("reports places, and keeps them until the server has them", async () => {
  const latitudesIn = async (object: string) => {
    const path = `/services/data/v35.0/query?q=SELECT ZAVAZ__Latitude__c FROM ${object}`;
    const { body } = await device.technician.get<{ records: Record<string, unknown>[] }>(path);
    return body.records.map((record) => Number(record["ZAVAZ__Latitude__c"]));
  };
  const settings = { "Enable Location Tracking": "true", "Set Technician Location": "True" };
  for (const [id, value] of Object.entries(settings)) {
    device.run(`UPDATE MobileDeviceSettings SET value = '${value}' WHERE setting_id = '${id}'`);
  }
  // The settings were changed behind the synchronizer's back, directly in the table, so it has to
  // read them again.
  await device.synchronizer.refreshSyncSettingValues();
  const run = async () => {
    device.manager.startLocationSync();
    await expect.poll(() => device.manager.isLocationSyncRunning()).toBe(false);
    return column("SELECT value FROM ClientCache WHERE key = 'SYNC_STATUS.LOCATION'")[0];
  };
  const data = { location: { lat: "54.7833", lng: "9.4333" } };
  vi.spyOn(Facade, "createLocationTrackingRequest").mockReturnValue({ execute: async () => ({ data }) } as never);
  device.isConnected = false;
  // The elements are evaluated from left to right, so the rows are counted after the run has
  // ended. Without a connection the place stays in the log; after the second run, with a
  // connection, the log is empty.
  expect([await run(), column("SELECT * FROM UserGPSLog").length]).toEqual(["Failed", 1]);
  device.isConnected = true;
  expect([await run(), column("SELECT * FROM UserGPSLog").length]).toEqual(["Success", 0]);
  expect(await latitudesIn("ZAVAZ__User_GPS_Log__c")).toContain(54.7833);
  expect(await latitudesIn("ZAVAZ__Service_Group_Members__c")).toContain(54.7833); // as the office wants it
});

it("unlocks the installed base after a first sync, and after no other", async () => {
  device.run("INSERT INTO InstallBaseLock (Id) VALUES ('a0I1')");
  // The order matters: the lock is inserted once, so the sync type that must keep it has to come
  // before the one that removes it.
  for (const [type, locks] of [
    ["CONFIG", 1],
    ["INITIAL", 0],
  ] as const) {
    await new InstallBaseExtension().perform({ getSyncType: () => type, getState: () => undefined });
    expect([column("SELECT * FROM InstallBaseObject").length, column("SELECT Id FROM InstallBaseLock").length]).toEqual(
      [3, locks],
    );
  }
});

it("keeps downloaded files and the explorer's locks when a reset fails", async () => {
  const FILE = "00P000000000004EAA";
  await device.comeToRest();
  device.run(`UPDATE SFAttachments SET downloaded = 'true' WHERE Id = '${FILE}'`);
  device.run("INSERT INTO InstallBaseLock (Id) VALUES ('a0I1')");
  // Without `on` and `times` the mishap is not limited to one request or to a number of them. It
  // lasts until the list is emptied.
  org.switches.mishaps = [{ kind: "busy" }];
  await sync("INITIAL");
  // Waits for the device before the mishap is lifted, so that work still going on after the sync
  // has stopped doesn't suddenly succeed.
  await device.comeToRest();
  org.switches.mishaps = [];
  expect(column("SELECT Id FROM SFAttachments WHERE downloaded = 'true'")).toContain(FILE);
  expect(column("SELECT Id FROM InstallBaseLock")).toEqual(["a0I1"]);
});

it("keeps no records over a reset that the technician may no longer see, and brings them once that has changed", async () => {
  const contacts = "SELECT Id, LastName FROM Contact ORDER BY Id";
  // Read before the local contact is added, so the comparison at the end also shows that this
  // contact has not come back.
  const before = device.read(contacts);
  device.run("INSERT INTO Contact (Id, LastName) VALUES ('003_local_1_1', 'Given up with the reset')");
  org.switches.mishaps.push({ kind: "forbidden", on: "/Contact/describe" });
  await sync("INITIAL");
  org.switches.mishaps = [];
  // The table itself must be gone, not just its rows. It takes the configuration sync below to
  // create it again, and the data sync to fill it.
  expect(device.read("SELECT name FROM sqlite_master WHERE name = 'Contact'")).toEqual([]);
  await device.readMetadata();
  await sync("CONFIG");
  await sync("ONECALLSYNC");
  expect(device.read(contacts)).toEqual(before);
});

it("keeps the technician's refusal to be located over a reset", async () => {
  // `SyncFailedRequestIds` carries a consent over into the new cache table only if it is
  // `DONTALLOW`, so another value would not test this.
  await Cache.writeToDBCache("LOCATION_TRACKING_ENABLED", "DONTALLOW");
  await sync("INITIAL");
  expect(await Cache.readFromDBCache("LOCATION_TRACKING_ENABLED")).toBe("DONTALLOW");
});

it("brings what the explorer has locked when it replaces all records", async () => {
  device.run("INSERT INTO InstallBaseLock (Id) SELECT Id FROM ZAVAZ__Installed_Product__c");
  const before = column("SELECT Id FROM ZAVAZ__Installed_Product__c");
  await sync("INITIAL");
  expect(column("SELECT Id FROM ZAVAZ__Installed_Product__c")).toHaveLength(before.length);
});

it("still knows the technician after a sync in which the server did not answer who it is", async () => {
  // In a data sync `SyncInitServer` writes the user info only if the server names a member.
  // Without an answer, the entry from before has to remain.
  org.switches.mishaps = [{ kind: "busy", on: "USER_TRUNK", times: 3 }];
  await sync("ONECALLSYNC");
  const user = await new Promise((resolve) => device.manager.getUserInfo(resolve));
  expect(user).toMatchObject({ UserTechId: "a0M000000000001EAA" });
});

it.each([
  ["configuration", "CONFIG", "DPX_METADATA", "SFProcess"],
  ["appointments", "INITIAL", "EVENT_SYNC", "Event"],
  ["records", "INITIAL", "TX_FETCH", "Account"],
] as const)("calls no sync a success to which the server has sent no %s", async (_, type, on, table) => {
  // For `EVENT_SYNC`, an answer without any members makes `_syncGetEvents` throw, which ends the
  // run before it can replace the appointments.
  org.switches.mishaps = [{ kind: "nothing to say", on }];
  await sync(type);
  org.switches.mishaps = [];
  expect(await Cache.readFromDBCache(`SYNC_STATUS.${type}`)).toBe("Failed");
  // The run failed, so the rows from before must still be there.
  expect(column(`SELECT * FROM ${table}`)).not.toEqual([]);
});

it.each([
  ["getUserInfo", "SELECT value ->> 'UserLogin' FROM ClientCache WHERE key = 'USER_INFO'"],
  ["getUserConfiguration", "SELECT Value FROM Configuration WHERE Type = 'user'"],
])("asks again when the server has nothing to say to %s", async (on, select) => {
  const before = column(select);
  // One silent answer only: the second attempt has to succeed within the same sync. The emptied
  // list below proves that the first one met the mishap.
  org.switches.mishaps = [{ kind: "nothing to say", on, times: 1 }];
  await sync("CONFIG");
  expect([column(select), org.switches.mishaps]).toEqual([before, []]);
});

it("replaces nothing in a data sync, also when it is not known since when to ask", async () => {
  const objects = column("SELECT object_name FROM SFObjectDescribe");
  device.run("DELETE FROM ClientCache WHERE key LIKE 'LAST_SYNC_TIME%'");
  await sync("ONECALLSYNC");
  expect(column("SELECT object_name FROM SFObjectDescribe")).toEqual(objects);
});

it("brings prices that have changed before a sync that leaves them out", async () => {
  device.run("UPDATE PricebookEntry SET UnitPrice = 1");
  // Sets the noted times back so that the server's prices count as changed since then. The local
  // price of 1 marks rows that have not been downloaded again.
  device.run("UPDATE ClientCache SET value = '2020-01-01 00:00:00' WHERE key LIKE 'LAST_SYNC_TIME%'");
  await sync("AGGRESSIVE");
  // Had the sync before moved the time for prices forward without bringing them, this one would
  // ask for later changes only, and the 1 would stay.
  await sync("ONECALLSYNC");
  expect(column("SELECT DISTINCT UnitPrice FROM PricebookEntry")).not.toContain(1);
});

it.each([
  ["a new price book", "DELETE FROM Pricebook2", "PricebookEntry"],
  [
    "a new kind of work",
    "UPDATE SFObjectDescribe SET object_describe = '{}' WHERE object_name = 'ZAVAZ__Service_Order_Line__c'",
    "ZAVAZ__Service_Pricebook_Entry__c",
  ],
])("brings older prices, too, with %s, and soon", async (_, forget, prices) => {
  // What is deleted or blanked here looks new to the device when the configuration comes. The
  // prices themselves are old on the server, so asking for recent changes would not bring them.
  for (const statement of [forget, `DELETE FROM ${prices}`]) device.run(statement);
  await sync("CONFIG");
  const untilNextSync = () => Number(device.synchronizer.getScheduledSyncTime("ONECALLSYNC")) - Date.now();
  // Zero or less means that the next data sync is already due. It is polled because the schedule
  // may change only after the sync has stopped.
  await expect.poll(untilNextSync).toBeLessThanOrEqual(0);
  await sync("ONECALLSYNC");
  expect(column(`SELECT Id FROM ${prices}`)).not.toEqual([]);
});

it("brings what was measured when the office switches the installed base on", async () => {
  // Only the device's copy is switched off. The configuration sync brings the server's value,
  // which then looks like the office switching it on.
  device.run("UPDATE MobileDeviceSettings SET value = 'false' WHERE setting_id = 'GRLENS002_SET001'");
  device.run(`DELETE FROM ${ATTRIBUTES}`);
  await sync("CONFIG");
  await sync("ONECALLSYNC");
  expect(column(`SELECT Id FROM ${ATTRIBUTES}`)).toHaveLength(1);
});

it.each<[string, (Id: string) => PromiseLike<unknown>]>([
  ["on demand", (Id) => device.manager.downloadOnDemand(Id)],
  ["with a data sync", async (Id) => (await Office.open(org)).change("ZAVAZ__Installed_Product__c", { Id })],
])("brings what was measured long ago at a machine that comes %s", async (_, bring) => {
  const MEASURED = "ZAVAZ__SM_IB_Attributes_Template_Instance__c";
  // The measurement is deleted here but unchanged on the server, so it can only return because its
  // machine comes.
  for (const table of [MEASURED, "ClientDataOnDemand"]) device.run(`DELETE FROM ${table}`);
  await bring("a0I000000000004EAA");
  await sync("ONECALLSYNC");
  expect(column(`SELECT Id FROM ${MEASURED}`)).toHaveLength(1);
});

it("forgets attributes of products that are gone, and templates that nobody else uses", async () => {
  for (const table of [ATTRIBUTES, TEMPLATES]) device.run(`DELETE FROM ${table}`);
  const product = column("SELECT Id FROM Product2 LIMIT 1")[0];
  const attributes = [
    // id, product, template, product line
    ["gone, template shared", "01t1", "T", ""],
    ["kept", product, "T", ""],
    ["gone, template its own", "01t1", "U", ""],
    ["gone, template of a line", "01t1", "V", "Pumps"],
  ];
  for (const [Id, of, template, line] of attributes) {
    device.run(`INSERT INTO ${ATTRIBUTES} (Id, ZAVAZ__SM_Product__c, ZAVAZ__SM_Attribute_Template_Id__c,
      ZAVAZ__SM_Product_Line__c, ZAVAZ__SM_Product_Family__c) VALUES ('${Id}', '${of}', '${template}', '${line}', '')`);
  }
  for (const id of ["T", "U", "V"]) device.run(`INSERT INTO ${TEMPLATES} (Id) VALUES ('${id}')`);
  await new PurgeGrvTechnicalAttributeRelatedRecords().perform(undefined, { syncEvent: new SyncStep() });
  // Product `01t1` does not exist, so its three attributes go. Template T is still used by the
  // kept one, and U by nobody. V stays although its attribute has gone, because that attribute
  // named a product line.
  expect(column(`SELECT Id FROM ${ATTRIBUTES}`)).toEqual(["kept"]);
  expect(column(`SELECT Id FROM ${TEMPLATES} ORDER BY Id`)).toEqual(["T", "V"]);
});

it("keeps machines and price lists that have not changed for years when it purges", async () => {
  const tables = ["ZAVAZ__Installed_Product__c", "ZAVAZ__Service_Pricebook__c"];
  for (const table of tables) device.run(`UPDATE ${table} SET LastModifiedDate = '2020-01-01 08:00:00'`);
  await sync("PURGE", [["GrvDataPurge"], ["DataPurge"]]);
  // The machine got this name in the test of the installed base above, so this test depends on
  // that one having run.
  expect(column(`SELECT Name FROM ${tables[0]}`)).toContain("FM-20 No. 1099");
  expect(column(`SELECT Id FROM ${tables[1]}`)).toHaveLength(1);
});
