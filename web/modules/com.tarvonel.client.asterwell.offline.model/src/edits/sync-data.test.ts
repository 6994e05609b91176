/*
 * Checks that edits written through the explorer's SyncData and through the application's device
 * end up at the org as one consistent state. For each test a new org and device are started, and
 * the global parent is stubbed so that both sides share one KLOR. The tests write on either side,
 * sync the device, and then compare what an office user can query at the org with what the
 * device's tables and logs still hold.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import "#modules/com.tarvonel.client.sync/src/upload";
import { CUSTOMER, WorkingDevice } from "#modules/com.tarvonel.client.sync/src/upload/testing/working-device";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import { GetMetadata } from "../operations/get-metadata.ts";
import { UpdateIBHierarchy } from "../operations/update-ib-hierarchy.ts";
import type { Values } from "../requests.ts";
import { Query } from "../utils/query.ts";
import { SyncData } from "./sync-data.ts";

const MACHINE = "ZAVAZ__Installed_Product__c";
const PLACE = "ZAVAZ__Site__c";

let org: Org;
let office: Visitor;
let device: WorkingDevice;

/** An explorer in the application's window. */
beforeEach(async () => {
  org = await startOrg();
  office = await signIn(org);
  device = await WorkingDevice.startAtNewOrg(org, "tablet", [MACHINE, PLACE, "ZAVAZ__Sub_Location__c"]);
  vi.stubGlobal("parent", { KLOR });
});
afterEach(async () => {
  vi.unstubAllGlobals();
  device.stop();
  await org.stop();
});

/**
 * Strips the attributes of the top-level records only. A nested record such as ZAVAZ__Site__r is
 * returned as it came, which is why tests that select one compare with toMatchObject.
 */
async function atOrg(object: string, fields: string, where: string): Promise<unknown[]> {
  const q = `SELECT ${fields} FROM ${object} WHERE ${where}`;
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  const { body } = await office.get<{ records: { attributes: object }[] }>(path);
  return body.records.map(({ attributes: _, ...fields }) => fields);
}

/** Runs the work while an upload is under way and its answer hasn't arrived. */
async function duringSync(work: () => Promise<unknown>): Promise<void> {
  // The delay is longer than the wait of 100 below, so the work begins before the first answer is
  // there. It is lifted once the work is done, and the sync is awaited last so that no upload
  // outlives the test.
  org.switches.delay = 150;
  const sync = device.sync();
  await wait(100);
  await work();
  org.switches.delay = 0;
  await sync;
}

/**
 * Empty only if neither log table holds an entry, so a change that was sent but not cleared away
 * shows up, too.
 */
const unsent = () => device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSuccSyncLog");

it("sends what both applications type into one record, also while a sync runs", async () => {
  const Id = "a0S000000000001EAA";
  const type = (values: Values) =>
    SyncData.writeRecords([{ objectName: PLACE, operation: "update", values: { Id, ...values } }]);
  // Different fields of one record are written at the same time, so neither write may replace the
  // other's entry in the log.
  await Promise.all([device.save(PLACE, { Id, ZAVAZ__Street__c: "Quay 1" }), type({ ZAVAZ__City__c: "Oslo" })]);
  await duringSync(() =>
    Promise.all([type({ ZAVAZ__Zip__c: "0150" }), device.save(PLACE, { Id, ZAVAZ__Street__c: "Quay 2" })]),
  );
  // The first sync may have read its changes before the zip code and the second street were typed.
  // This one has to bring whatever was left over.
  await device.sync();
  const fields = "ZAVAZ__Street__c, ZAVAZ__City__c, ZAVAZ__Zip__c";
  const typed = { ZAVAZ__Street__c: "Quay 2", ZAVAZ__City__c: "Oslo", ZAVAZ__Zip__c: "0150" };
  expect(await atOrg(PLACE, fields, `Id = '${Id}'`)).toEqual([typed]);
  expect(device.read(`SELECT ${fields} FROM ${PLACE} WHERE Id = '${Id}'`)).toEqual([typed]);
  expect(unsent()).toEqual([]);
});

it("asks before an edit on an open page replaces what a sync has brought there since", async () => {
  const Id = "a0S000000000001EAA";
  // Read before the office's change and the sync, so its LastModifiedDate is older than that of
  // the stored row. Both writes below pass it on, as a page would that was never reloaded.
  const [asRead] = device.read(`SELECT * FROM ${PLACE} WHERE Id = '${Id}'`) as Values[];
  await (await Office.open(org)).change(PLACE, { Id, ZAVAZ__City__c: "Bergen" });
  await device.sync();
  const type = (values: Values) =>
    SyncData.writeRecords([{ objectName: PLACE, operation: "update", values: { Id, ...values }, asRead }]);
  const asked = () => device.read("SELECT Id, error_type FROM ClientSyncConflict");
  // The office didn't touch the street, so the page's value still agrees with the stored one and
  // there is nothing to ask.
  await type({ ZAVAZ__Street__c: "Quay 1" });
  expect(asked()).toEqual([]);
  // Here the page still showed the city from before Bergen. The conflict has to be there right
  // after the write, without another sync.
  await type({ ZAVAZ__City__c: "Oslo" });
  expect(asked()).toEqual([{ Id, error_type: "conflict" }]);
  // As long as the question is open, a sync must leave the office's city in place.
  await device.sync();
  expect(await atOrg(PLACE, "ZAVAZ__City__c", `Id = '${Id}'`)).toEqual([{ ZAVAZ__City__c: "Bergen" }]);
});

it("goes on with a new record while the org is giving it an id", async () => {
  const [place, machine] = ["a0S_local_1_1", "a0I_local_1_2"] as const;
  await SyncData.writeRecords([
    { objectName: PLACE, operation: "insert", values: { Id: place, Name: "Hall 3", ZAVAZ__Account__c: CUSTOMER } },
    { objectName: MACHINE, operation: "insert", values: { Id: machine, Name: "Pump", ZAVAZ__Site__c: place } },
  ]);
  // The update names the machine by its local id although the insert may be at the org already. It
  // must become a change of that same record, not a second insert.
  await duringSync(() =>
    SyncData.writeRecords([{ objectName: MACHINE, operation: "update", values: { Id: machine, Name: "Pump 2" } }]),
  );
  // The place has been uploaded by now, yet the caller goes on using the local id, as an open page
  // would.
  await SyncData.writeRecords([{ objectName: PLACE, operation: "update", values: { Id: place, Name: "Hall 4" } }]);
  await device.sync();
  const machines = await atOrg(MACHINE, "Name, ZAVAZ__Site__r.Name", "Name LIKE 'Pump%'");
  // The array must match in length as well, so a machine that was inserted twice would fail here.
  expect(machines).toMatchObject([{ Name: "Pump 2", ZAVAZ__Site__r: { Name: "Hall 4" } }]);
  expect(unsent()).toEqual([]);
});

it("moves a machine's parts at the org when the machine goes there, too, which waits for a name", async () => {
  const [filler, pump, plant] = ["a0I000000000001EAA", "a0I000000000002EAA", "a0S000000000001EAA"];
  const call = (Name: string) =>
    SyncData.writeRecords([{ objectName: MACHINE, operation: "update", values: { Id: filler, Name } }]);
  const movedAtOrg = () => atOrg(MACHINE, "Id", `Id IN ('${filler}', '${pump}') AND ZAVAZ__Site__c = '${plant}'`);
  // Without a name the machine is incomplete and has to wait, and the move that follows must not
  // release it.
  await call("");
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: filler, Site: plant } });
  await device.sync();
  // The pump stays, too: its move must not reach the org ahead of the machine that it belongs to.
  expect(await movedAtOrg()).toEqual([]);
  await call("Filler");
  await device.sync();
  // The test itself never writes the pump, so the second record can only come from the move of the
  // filler.
  expect(await movedAtOrg()).toHaveLength(2);
  expect(unsent()).toEqual([]);
});

it("keeps an incomplete place back with all that stands there, until it has a name", async () => {
  const [place, machine] = ["a0S_local_2_1", "a0I_local_2_2"] as const;
  const call = (Name: string) =>
    SyncData.writeRecords([{ objectName: PLACE, operation: "update", values: { Id: place, Name } }]);
  await SyncData.writeRecords([
    { objectName: PLACE, operation: "insert", values: { Id: place, ZAVAZ__Account__c: CUSTOMER } },
    { objectName: MACHINE, operation: "insert", values: { Id: machine, Name: "Boiler", ZAVAZ__Site__c: place } },
  ]);
  // Only the place is incomplete. The machine has all its own values and is held back merely
  // because it refers to the place.
  expect([await SyncData.getSyncLogTransient(place), await SyncData.getSyncLogTransient(machine)]).toEqual([
    [{ Id: place }],
    [],
  ]);
  await device.sync();
  expect(await atOrg(MACHINE, "Name", "Name = 'Boiler'")).toEqual([]);
  await call("Hall 5");
  await device.sync();
  const machines = await atOrg(MACHINE, "Name, ZAVAZ__Site__r.Name", "Name = 'Boiler'");
  expect(machines).toMatchObject([{ Name: "Boiler", ZAVAZ__Site__r: { Name: "Hall 5" } }]);
  // The transient log is checked as well, since an entry left there would keep the place waiting
  // although it has been sent.
  expect([...unsent(), ...device.read("SELECT * FROM ClientSyncLogTransient")]).toEqual([]);
});

it("sends a new machine when the office no longer asks for the number that it waits for", async () => {
  const setUp = (required: boolean) => {
    const Value = JSON.stringify({
      ibPriorityFields: [{ name: "ZAVAZ__Serial_Lot_Number__c", priority: 1, required }],
    });
    // The earlier configuration is removed first, so that the second call replaces the rule
    // instead of adding another row beside it.
    device.device.run("DELETE FROM Configuration WHERE Type = 'user'");
    device.device.run(insertInto("Configuration", { Type: "user", Value }));
  };
  setUp(true);
  // The empty string marks the number as missing; a null would count as a value that the device
  // never got.
  const values = { Id: "a0I_local_3_1", Name: "Boiler", ZAVAZ__Serial_Lot_Number__c: "" };
  const required = { ZAVAZ__Serial_Lot_Number__c: true };
  await SyncData.writeRecords([{ objectName: MACHINE, operation: "insert", values, required }]);
  // The machine isn't edited between the two calls. Only the configuration changes, so opening the
  // explorer and syncing must be enough to release it.
  const openExplorer = async () => {
    await ask(GetMetadata, {});
    await device.sync();
    return atOrg(MACHINE, "Name", "Name = 'Boiler'");
  };
  expect(await openExplorer()).toEqual([]);
  setUp(false);
  expect(await openExplorer()).toHaveLength(1);
});

it("sends what an office's own code has written by itself, unless it takes that back", async () => {
  const [told, takenBack] = ["a0S000000000001EAA", "a0S000000000002EAA"] as const;
  const places = new Query().update(PLACE).setValue("ZAVAZ__City__c").equals("Tromso").where("Id");
  await places.within([told, takenBack]).execute();
  await SyncData.createSyncLogs(PLACE, [told, takenBack], "update");
  // The city stays written on the device for both places; only the log entry of the second is
  // withdrawn. The query at the org therefore shows whether the upload follows the log.
  await SyncData.deleteSyncLog(takenBack);
  await device.sync();
  expect(await atOrg(PLACE, "Id", "ZAVAZ__City__c = 'Tromso'")).toEqual([{ Id: told }]);
});
