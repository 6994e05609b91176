/*
 * Lets a simulated device sync with a simulated org and checks what a change of configuration does
 * to stored records, waiting uploads and conflicts. The tests prepare the device's tables with
 * SQL, change what the org describes or make something fail, run syncs to their end and read the
 * tables again. One org and one device serve the whole run, so what a test leaves behind is there
 * for the next one. That is why many end with another configuration sync, settle their conflicts
 * or empty the upload log.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { findObject } from "#org/crm/objects";
import { signIn } from "#org/testing/visitor";
import type { SyncType } from "../api.ts";
import { refreshRecords } from "../sync-step/server-changes.ts";
import type { SyncStep } from "../sync-step.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import { startDevice } from "../testing/start-device.ts";
import { InterruptedRenamingExtension } from "../upload/interrupted-renaming.ts";

// With spy, the module keeps its real behaviour, and a single call of refreshRecords can still be
// replaced further down.
vi.mock(import("../sync-step/server-changes.ts"), { spy: true });

const ORDERS = "ZAVAZ__Service_Order__c";
const ORDER = "a0W000000000003EAA";

const { org, device } = await startDevice();

beforeAll(async () => {
  await device.open();
});

/** Runs a sync. If another one has begun by itself, this one follows it. */
async function run(type: SyncType): Promise<void> {
  // When startSync declines because another sync is going, the loop waits for that one to stop and
  // tries again. Once it accepts, the same wait covers our own sync and the loop ends.
  for (let hasBegun = false; !hasBegun; ) {
    // Listening begins before the start, so that even a sync that stops at once is heard.
    const ended = device.hears("SYNC_STOPPED");
    hasBegun = Boolean(device.manager.startSync({ type }));
    await ended;
  }
}

/** Keeps the technician's changes, and leaves the next test the org's own fields. */
async function settleConflicts(): Promise<void> {
  // The override must be set before the data sync, which acts on it. The configuration sync
  // afterwards reads the org's real description, since configureWith has put the original request
  // function back by then.
  device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  await run("ONECALLSYNC");
  await run("CONFIG");
}

/**
 * Runs a sync twice. In the first one, the power fails when this step begins. By default this is when everything is uploaded,
 * but before the device has seen what the server has made of it.
 */
async function runTwice(type: SyncType, step = "SyncFetchUpdatedRecords"): Promise<void> {
  // A promise runs its function at once, so the listener is bound before the sync below starts and
  // can't miss the step.
  const hasBegun = new Promise<void>((resolve) => {
    device.manager.bind("SYNC_EVENT_STARTED", ({ data }) => {
      if ((data as SyncStep).getName() !== step) return;
      device.requestsLeft = 0;
      resolve();
    });
  });
  // Not awaited, because this sync is cut off in the middle. The test waits for the step to begin
  // instead.
  void run(type);
  await hasBegun;
  await device.losePower();
  // The second sync needs a device that has been started, opened and given its metadata again, in
  // this order, as after a real loss of power.
  device.restart();
  await device.open();
  await device.readMetadata();
  await run(type);
}

type Fields = { name: string; type: string }[];

/** Counts new records, since the server must never get the same id of a device twice. */
let made = 6;

/** Runs a configuration sync during which the org describes the fields of work orders in this way. */
async function configureWith(describe: (fields: Fields) => Fields): Promise<void> {
  const { technician } = device;
  const { get } = technician;
  // Stands in for the technician's requests during one sync. Only the description of work orders
  // is altered, in a copy of the answer. Other paths get the org's answer untouched.
  technician.get = async (path) => {
    const answer = await get<never>(path);
    if (!path.endsWith(`${ORDERS}/describe`)) return answer;
    const { fields, ...others } = answer.body as { fields: Fields };
    return { ...answer, body: { ...others, fields: describe(fields) } as never };
  };
  await run("CONFIG");
  // From here on the org's own fields are described again, so a plain configuration sync is enough
  // to undo what a test has changed.
  technician.get = get;
}

it("brings what the server holds in a new field, and erases it neither here nor there", async () => {
  const office = await signIn(org);
  // The edit is both in the table and in the upload log, as it is when a technician has saved it
  // but nothing has been sent. It must survive the change of the table.
  device.run(`UPDATE ${ORDERS} SET ZAVAZ__City__c = 'Oslo' WHERE Id = '${ORDER}'`);
  const new_values = JSON.stringify({ Id: ORDER, ZAVAZ__City__c: "Oslo" });
  device.run(insertInto("ClientSyncLog", { Id: ORDER, operation: "update", record_type: "master", new_values }));
  const orders = device.read(`SELECT Id FROM ${ORDERS}`).length;

  org.happen("the configuration changes");
  const atOrg = async () =>
    (await office.get(`/services/data/v60.0/sobjects/${ORDERS}/${ORDER}`)).body["ZAVAZ__Gate_Code__c"];
  const gateCode = await atOrg();
  expect(gateCode).toBeTruthy();
  // Fails the fetch that names this very order, so the new field's value can't be brought.
  org.switches.mishaps = [{ kind: "trigger fails", on: new RegExp(`TX_FETCH.*${ORDER}`) }];
  await run("CONFIG"); // is not taken over: the field would be empty here, and then at the server
  org.switches.mishaps = [];
  // The column itself must be missing, which shows that the device has kept its old table and not
  // just an empty field.
  expect(device.read(`SELECT name FROM pragma_table_info('${ORDERS}') WHERE name = 'ZAVAZ__Gate_Code__c'`)).toEqual([]);
  await run("CONFIG");
  const select = `SELECT ZAVAZ__City__c AS city, ZAVAZ__Gate_Code__c AS gateCode FROM ${ORDERS} WHERE Id = '${ORDER}'`;
  // Read before the upload, to tell what the configuration sync brought from what the data sync
  // might bring later.
  const here = device.read(select);
  // With whole records being sent, an empty gate code on the device would overwrite the one at the
  // server. The check of the server's value below depends on this.
  device.run("UPDATE MobileDeviceSettings SET value = 'false' WHERE setting_id = 'IPAD018_SET016'"); // sends whole records
  await run("ONECALLSYNC");
  expect({ here, atOrg: await atOrg() }).toEqual({ here: [{ city: "Oslo", gateCode }], atOrg: gateCode });
  expect(device.read(`SELECT Id FROM ${ORDERS}`)).toHaveLength(orders);
});

it.each(["SFObjectDescribe", "SFObjectLayoutDescribe"])(
  "leaves the device as it was when it can't read what the new configuration says of an object in %s",
  async (table) => {
    const rows = () => ["SFObjectField", table].map((name) => device.read(`SELECT COUNT(*) AS number FROM ${name}`));
    // Brings the device up to date first, so that the counts can't differ merely because of news
    // from earlier tests.
    await run("CONFIG");
    const before = rows();
    // The device fails statements that contain this text, here the one that reads the new
    // descriptions from their temporary table.
    device.refused = `SELECT object_name FROM TEMP__${table}`;
    await run("CONFIG");
    device.refused = undefined;
    expect(rows()).toEqual(before);
  },
);

it("brings what it couldn't store of a field while the technician was not allowed to see it", async () => {
  const cities = () => device.read(`SELECT ZAVAZ__City__c AS city FROM ${ORDERS} WHERE Id = '${ORDER}'`);
  const before = cities();
  await configureWith((fields) => fields.filter(({ name }) => name !== "ZAVAZ__City__c"));
  // Changes another field of the same order, so that the server sends the record while the device
  // has no place for its city. The later configuration sync has to fetch the city again.
  await (await Office.open(org)).change(ORDERS, { Id: ORDER, ZAVAZ__Visit_Note__c: "Ring twice" });
  await run("ONECALLSYNC");
  await run("CONFIG");
  expect(cities()).toEqual(before);
});

it("brings what the server has made of a field's values when the office gives it another type", async () => {
  const cities = () => device.read(`SELECT ZAVAZ__City__c AS city FROM ${ORDERS} WHERE Id = '${ORDER}'`);
  const before = cities();
  // No log entry goes with this, so nothing is waiting for upload. The old city can come back only
  // if the values are fetched again after the change of type.
  device.run(`UPDATE ${ORDERS} SET ZAVAZ__City__c = 'As it was' WHERE Id = '${ORDER}'`);
  await configureWith((fields) =>
    fields.map((field) => (field.name === "ZAVAZ__City__c" ? { ...field, type: "picklist" } : field)),
  );
  expect(cities()).toEqual(before);
  await run("CONFIG");
});

const readOnly = (field: Fields[number]) => ({ ...field, updateable: false });

// The last entry of a row closes the field: readOnly returns a changed copy, and an empty array
// removes the field altogether. The second entry also steers the test, which looks for phrases in
// it, so its wording can't be changed freely.
it.each([
  ["read-only", "before the news came", readOnly],
  ["hidden", "before the news came", () => []],
  ["read-only", "in a record that the server has refused", readOnly],
  ["read-only", "in a record that others have changed, too", readOnly],
  ["read-only", "on a page that was still open then", readOnly],
  ["read-only", "in a new record", readOnly],
  ["hidden", "in a new record", () => []],
  ["hidden", "in a new record that was saved during a sync", () => []],
  ["read-only", "in a new record whose page was still open then", readOnly],
])("says what was typed in a field that the office has made %s, %s", async (_, moment, close) => {
  const edited = "a0W000000000001EAA";
  const city = "ZAVAZ__City__c";
  const new_values = JSON.stringify({ Id: edited, [city]: "Oslo" });
  const edit = insertInto("ClientSyncLog", { Id: edited, operation: "update", record_type: "master", new_values });
  // For example, "in a new record whose page was still open then" is both new and open, while "on
  // a page that was still open then" is open only and edits an existing order.
  const isNew = moment.startsWith("in a new record");
  const isLate = moment.endsWith("during a sync");
  const isOpen = moment.endsWith("still open then");
  if (isNew) {
    // A page that is still open hasn't saved the city yet, so the record begins with an empty one
    // and gets "Oslo" after the configuration sync.
    const text = isOpen ? "" : "Oslo";
    const created = { Id: `a0W_local_1_${++made}`, [city]: text, ZAVAZ__Company__c: "001000000000001AAA" };
    device.run(insertInto<string>(ORDERS, created));
    const entry = { Id: created.Id, operation: "insert", record_type: "master" } as const;
    // A record saved during a sync waits in the other log, which is why a second data sync is run
    // for it below.
    if (isLate) device.run(insertInto("ClientSuccSyncLog", { ...entry, change_type: "client" }));
    else device.run(insertInto("ClientSyncLog", entry));
  }
  const error_type = moment.endsWith("too") ? "conflict" : "error";
  const isDisputed = error_type === "conflict" || moment.endsWith("refused");
  const decided = { Id: edited, operation: "update", error_type, override_flag: "CLIENT_OVERRIDE" } as const;
  if (isDisputed) device.run(insertInto("ClientSyncConflict", { ...decided, error_message: "Earlier" }));
  // Refused and disputed edits have a log entry as well as a conflict. Edits from an open page are
  // left out here and follow once the field is closed.
  if (isDisputed || moment === "before the news came") device.run(edit);
  // flatMap allows both ways of closing: one field in return replaces the old one, an empty array
  // drops it.
  await configureWith((fields) => fields.flatMap((field) => (field.name === city ? close(field) : field)));
  if (isOpen && isNew) {
    device.run(`UPDATE ${ORDERS} SET ${city} = 'Oslo' WHERE Id = 'a0W_local_1_${made}'`);
    device.run(update("ClientSyncLog", { new_values }, { operation: "insert" }));
  } else if (isOpen) device.run(edit);
  await run("ONECALLSYNC");
  if (isLate) await run("ONECALLSYNC");
  // A new record must be listed under the id that the server gave it, no longer under its local
  // one. Where a conflict existed already, its message stays in front: "Earlier; " and then the
  // city.
  expect(device.read("SELECT Id, error_type, error_message FROM ClientSyncConflict")).toEqual([
    {
      Id: isNew ? expect.stringMatching(/^a0W0/) : edited,
      error_type,
      error_message: expect.stringMatching(isDisputed ? /^Earlier; .*City "Oslo"/ : /City "Oslo"/),
    },
  ]);
  // Once the technician insists, neither log entry nor conflict may remain, or the same message
  // would come up again and again.
  device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  await run("ONECALLSYNC");
  expect(device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSyncConflict")).toEqual([]);
  await run("CONFIG");
});

it("says so also of a new record with which the power goes as soon as it has its id", async () => {
  const city = "ZAVAZ__City__c";
  const created = { Id: `a0W_local_1_${++made}`, [city]: "Oslo", ZAVAZ__Company__c: "001000000000001AAA" };
  device.run(insertInto<string>(ORDERS, created));
  device.run(insertInto("ClientSyncLog", { Id: created.Id, operation: "insert", record_type: "master" }));
  await configureWith((fields) => fields.filter(({ name }) => name !== city));
  const isSent = new Promise<void>((resolve) => {
    // Replaces the next refresh in the step that uploads new records. At this moment the record
    // has its id from the server, but nothing that follows has been done.
    atNextCall(refreshRecords, "SyncPutInsert", async () => {
      device.requestsLeft = 0;
      resolve();
      return [];
    });
  });
  void run("ONECALLSYNC");
  await isSent;
  await device.losePower();
  device.restart();
  await device.open();
  await device.readMetadata();
  // Run by hand before the next sync, so that the interrupted change of id is dealt with before
  // anything is uploaded.
  await new InterruptedRenamingExtension().perform();
  await run("ONECALLSYNC");
  expect(device.read("SELECT error_message AS message FROM ClientSyncConflict")).toEqual([
    { message: expect.stringContaining('City "Oslo"') },
  ]);
  await settleConflicts();
});

// Each text is part of a statement that the device will fail: one while it reads the edits, the
// other while it stores the conflict. Either way the message must not be lost, and the next sync
// has to bring it.
it.each(["AS field, edit.value", "INTO `ClientSyncConflict`"])(
  "says so also of a late edit after a failure of %s",
  async (refused) => {
    const city = "ZAVAZ__City__c";
    await configureWith((fields) => fields.map((field) => (field.name === city ? readOnly(field) : field)));
    // Logged after the field was closed, which makes this the late edit.
    const new_values = JSON.stringify({ Id: ORDER, [city]: "Bergen" });
    device.run(insertInto("ClientSyncLog", { Id: ORDER, operation: "update", record_type: "master", new_values }));
    device.refused = refused;
    await run("ONECALLSYNC");
    device.refused = undefined;
    await run("ONECALLSYNC");
    const told = device.read("SELECT error_message AS message FROM ClientSyncConflict");
    // The conflicts are settled before the comparison, so that a failing test doesn't leave them
    // to the following ones.
    await settleConflicts();
    expect(told).toEqual([{ message: expect.stringContaining('City "Bergen"') }]);
  },
);

it("says so also of a new record that could not be read when the news came", async () => {
  const city = "ZAVAZ__City__c";
  const created = { Id: `a0W_local_1_${++made}`, [city]: "Oslo", ZAVAZ__Company__c: "001000000000001AAA" };
  device.run(insertInto<string>(ORDERS, created));
  device.run(insertInto("ClientSyncLog", { Id: created.Id, operation: "insert", record_type: "master" }));
  // In the first round the new records can't be read, in the second nothing is refused. The typed
  // city must still be found then.
  for (const refused of [`SELECT * FROM \`${ORDERS}\` WHERE Id IN (SELECT`, undefined]) {
    device.refused = refused;
    await configureWith((fields) => fields.filter(({ name }) => name !== city));
  }
  await run("ONECALLSYNC");
  expect(device.read("SELECT error_message AS message FROM ClientSyncConflict")).toEqual([
    { message: expect.stringContaining('City "Oslo"') },
  ]);
  await settleConflicts();
});

it("leaves what was typed over a new record's value alone once its field is open again", async () => {
  const city = "ZAVAZ__City__c";
  const created = { Id: `a0W_local_1_${++made}`, [city]: "Narvik", ZAVAZ__Company__c: "001000000000001AAA" };
  device.run(insertInto<string>(ORDERS, created));
  device.run(insertInto("ClientSyncLog", { Id: created.Id, operation: "insert", record_type: "master" }));
  await configureWith((fields) => fields.filter(({ name }) => name !== city));
  // The field is open again before the record is uploaded, so the value kept aside, "Narvik", is
  // no longer needed and must not replace what is typed next.
  await run("CONFIG");
  device.run(`UPDATE ${ORDERS} SET ${city} = 'Voss' WHERE Id = '${created.Id}'`);
  await run("ONECALLSYNC");
  // The second sync would show an old value that only returns after the upload.
  await run("ONECALLSYNC");
  expect(device.read(`SELECT ${city} AS city FROM ${ORDERS} WHERE ${city} IN ('Narvik', 'Voss')`)).toEqual([
    { city: "Voss" },
  ]);
});

it("says so of a task's day, too, which an event has only beside its times", async () => {
  const [task] = device.read<{ Id: string }>("SELECT Id, ActivityDate FROM Task ORDER BY Id");
  const { Id } = task!;
  const [old_values, new_values] = [task, { Id, ActivityDate: "2026-09-01" }].map((values) => JSON.stringify(values));
  const edit = { Id, operation: "update", record_type: "master", old_values, new_values } as const;
  device.run(insertInto("ClientSyncLog", edit));
  // Changes the org's own definition, of which the device hears nothing before it uploads. It is
  // opened again before the checks, so that later tests find it as it was.
  const day = findObject("Task")!.field("ActivityDate")!;
  Object.assign(day, { updateable: false });
  await run("ONECALLSYNC");
  Object.assign(day, { updateable: true });
  const conflicts = device.read("SELECT Id, error_message AS message FROM ClientSyncConflict");
  expect(conflicts).toEqual([{ Id, message: expect.stringContaining("2026-09-01") }]);
  device.run("DELETE FROM ClientSyncConflict");
  device.run("DELETE FROM ClientSyncLog");
});

// The second entry is the way to sync: once, or twice with a loss of power in between. Only the
// last row has a text from others.
it.each([
  ["and the device doesn't know it yet", run],
  ["and the power goes once it has taken the record", runTwice],
  ["and others have changed it before that", run, "Tromsø"],
])("says so also when the server has closed the field, %s", async (_, sync, othersText?: string) => {
  const [edited, city] = ["a0W000000000001EAA", "ZAVAZ__City__c"];
  const cities = () => device.read(`SELECT ${city} AS city FROM ${ORDERS} WHERE Id = '${edited}'`);
  const before = cities();
  if (othersText) await (await Office.open(org)).change(ORDERS, { Id: edited, [city]: othersText });
  // The old value is the one from before the others' change, so "Tromsø" at the server shows that
  // somebody else was there in the meantime.
  const [old_values, new_values] = [before[0]!["city"], "Oslo"].map((value) =>
    JSON.stringify({ Id: edited, [city]: value }),
  );
  const created = { Id: `a0W_local_1_${++made}`, [city]: "Bergen", ZAVAZ__Company__c: "001000000000001AAA" };
  device.run(insertInto<string>(ORDERS, created));
  const master = { record_type: "master" } as const;
  device.run(insertInto("ClientSyncLog", { Id: edited, operation: "update", ...master, old_values, new_values }));
  device.run(insertInto("ClientSyncLog", { Id: created.Id, operation: "insert", ...master }));
  const field = findObject(ORDERS)!.field(city)!;
  // Closed for both, because one upload is an edit and the other a new record.
  Object.assign(field, { updateable: false, createable: false });
  await sync("ONECALLSYNC");
  if (othersText) {
    // the technician is asked about that first, and insists
    device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE' WHERE error_type = 'conflict'");
    await run("ONECALLSYNC");
  }
  // Sorted by id, the edited order comes first, hence "Oslo" before "Bergen".
  expect(device.read("SELECT error_message AS message FROM ClientSyncConflict ORDER BY Id")).toEqual(
    ["Oslo", "Bergen"].map((typed) => ({ message: expect.stringContaining(`City "${typed}"`) })),
  );
  device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  await run("ONECALLSYNC");
  expect(device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSyncConflict")).toEqual([]);
  // The technician has given way, so the device must show the server's city again: "Tromsø" if
  // others wrote it, else the one from the beginning.
  expect(cities()).toEqual(othersText ? [{ city: othersText }] : before);
  Object.assign(field, { updateable: true, createable: true });
});

it("gives a number that the office makes a text its zeros back, and keeps what waits for upload", async () => {
  const [zip, edited] = ["ZAVAZ__Zip__c", "a0W000000000001EAA"];
  // As a number, "01069" becomes 1069 and the zero is gone from the device. Only the server can
  // give it back.
  await (await Office.open(org)).change(ORDERS, { Id: ORDER, [zip]: "01069" });
  await configureWith((fields) => fields.map((field) => (field.name === zip ? { ...field, type: "double" } : field)));
  const zips = () =>
    device.read(`SELECT ${zip} AS zip FROM ${ORDERS} WHERE Id IN ('${ORDER}', '${edited}') ORDER BY Id`);
  device.run(`UPDATE ${ORDERS} SET ${zip} = 20095 WHERE Id = '${edited}'`);
  const new_values = JSON.stringify({ Id: edited, [zip]: 20095 });
  device.run(insertInto("ClientSyncLog", { Id: edited, operation: "update", record_type: "master", new_values }));
  expect(zips()).toEqual([{ zip: 20095 }, { zip: 1069 }]);
  await run("CONFIG");
  // The first order is waiting for upload, so its own 20095 is kept and merely becomes text. The
  // second is fetched anew as "01069".
  expect(zips()).toEqual([{ zip: "20095" }, { zip: "01069" }]);
  device.run("DELETE FROM ClientSyncLog");
});

it("knows each record type once after a configuration sync, and asks for no layouts that nobody needs", async () => {
  await run("CONFIG");
  const recordTypes = `SELECT object_name, recordType.value ->> 'name' AS name FROM SFObjectLayoutDescribe,
    json_each(object_layout_describe, '$.recordTypeMappings') AS recordType`;
  expect(device.read(`SELECT * FROM (${recordTypes}) GROUP BY 1, 2 HAVING count(*) > 1`)).toEqual([]);
  // Also proves that the query finds record types at all. Without this, the check for duplicates
  // would pass on an empty result.
  expect(device.read(`SELECT name FROM (${recordTypes}) WHERE object_name = '${ORDERS}'`)).toHaveLength(2);
  expect(device.read("SELECT object_name FROM SFObjectLayoutDescribe WHERE object_name = 'User'")).toEqual([]);
});

it.each([
  "ZAVAZ__Product_Stock__c",
  "Task",
  "ZAVAZ__KLOR_Event__c",
  "ZAVAZ__Checklist__c",
  "ZAVAZ__Warranty__c",
  "Pricebook2",
])(
  "brings the records of %s, which technicians have not seen before, and those that the org chooses through them",
  async (object) => {
    const records = () => device.read(`SELECT Id FROM ${object} UNION SELECT Id FROM Contact ORDER BY Id`);
    const before = records();
    // Without records of this object at the start, the comparison at the end would prove nothing.
    expect(device.read(`SELECT Id FROM ${object}`)).not.toEqual([]);
    device.run("DELETE FROM Contact");
    // Table and description both go, and the restart makes the device read its metadata again, so
    // that it finds the object as new.
    device.run(`DROP TABLE ${object}`);
    device.run(`DELETE FROM SFObjectDescribe WHERE object_name = '${object}'`);
    device.restart();
    await device.open();
    await device.readMetadata();
    await run("CONFIG");
    await run("ONECALLSYNC");
    expect(records()).toEqual(before);
  },
);

it("brings unchanged records that the office's criteria take in from now on", async () => {
  const records = () => device.read("SELECT Id FROM Contact UNION SELECT Id FROM Event ORDER BY Id");
  const before = records();
  for (const object of ["Contact", "Event"]) device.run(`DELETE FROM ${object}`); // as if the office hadn't chosen them so far
  org.switches.mishaps = [{ kind: "broken", on: "EVENT_SYNC" }]; // the new configuration is taken all the same
  await run("CONFIG");
  org.switches.mishaps = [];
  // The sync counts as successful although events could not be fetched, so the following syncs
  // must still make up for them.
  expect(device.read("SELECT value FROM ClientCache WHERE key = 'SYNC_STATUS.CONFIG'")).toEqual([{ value: "Success" }]);
  await run("CONFIG");
  await run("ONECALLSYNC");
  expect(records()).toEqual(before);
});

it("brings what covers an old order that the criteria take in from now on, and its checklists, even if the power goes", async () => {
  const objects = [ORDERS, "ZAVAZ__Entitlement_History__c", "ZAVAZ__Warranty__c", "ZAVAZ__Checklist__c"];
  const records = () => objects.map((object) => device.read(`SELECT Id FROM ${object} ORDER BY Id`));
  const before = records();
  for (const object of objects) device.run(`DELETE FROM ${object}`);
  await run("CONFIG");
  await runTwice("AGGRESSIVE", "SyncGetPriceDataIncrementalAggressive"); // the org leaves prices out of these syncs
  expect(records()).toEqual(before);
});

it("doesn't fetch all prices again because of an order that was planned since the last data sync", async () => {
  // Marks every price on the device. A price that is fetched again loses the mark, which the last
  // check looks for.
  device.run("UPDATE PricebookEntry SET Name = 'As it was'");
  const planned = {
    OwnerId: "005000000000001AAA",
    ZAVAZ__Company__c: "001000000000001AAA",
    ZAVAZ__City__c: "Hammerfest",
  };
  await (await Office.open(org)).add(ORDERS, planned);
  await run("CONFIG");
  await run("ONECALLSYNC");
  expect(device.read(`SELECT Id FROM ${ORDERS} WHERE ZAVAZ__City__c = 'Hammerfest'`)).toHaveLength(1);
  expect(device.read("SELECT Id FROM PricebookEntry WHERE Name <> 'As it was'")).toEqual([]);
});

it.each([
  ["does without an object that the technician may no longer see", false],
  ["sends what waits for upload of an object that they may no longer see", true],
])("%s, and brings what was missed when they see it again", async (_, isEdited) => {
  const names = () => device.read("SELECT Name FROM Contact ORDER BY Id");
  const before = names();
  const { Id } = device.read<{ Id: string }>("SELECT Id FROM Contact ORDER BY Id")[0]!;
  // Repeats the contact's present name, so the upload leaves the server's names as they are for
  // the comparison at the end.
  const edit = { Id, operation: "update", record_type: "master", new_values: JSON.stringify({ Id, ...before[0] }) };
  if (isEdited) device.run(insertInto("ClientSyncLog", edit as never));
  org.switches.mishaps = [{ kind: "forbidden", on: "Contact" }];
  await run("CONFIG");
  org.switches.mishaps = [];
  expect(device.read("SELECT value FROM ClientCache WHERE key = 'SYNC_STATUS.CONFIG'")).toEqual([{ value: "Success" }]);
  if (isEdited) await run("ONECALLSYNC");
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
  device.run("UPDATE Contact SET Name = 'As it was'"); // an old version, whose change the server has already reported
  // A contact that exists on the device alone. It must be gone when the object is visible again.
  device.run(insertInto<string>("Contact", { Id: "003000000000099AAA", Name: "Deleted meanwhile" }));
  await run("CONFIG");
  // The first data sync after the return fails to fetch, so what was missed must stay due until
  // the next one.
  org.switches.mishaps = [{ kind: "broken", on: "TX_FETCH" }];
  await run("ONECALLSYNC"); // this one brings nothing new
  org.switches.mishaps = [];
  await run("ONECALLSYNC");
  expect(names()).toEqual(before);
});
