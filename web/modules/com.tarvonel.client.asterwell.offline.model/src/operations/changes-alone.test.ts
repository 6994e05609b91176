/*
 * Asks the explorer's operations of a device with its own org and checks what they leave behind. A
 * test first arranges its state, often by SQL or by changing the shared describe, then asks the
 * operations, and at last reads the device's tables, the change log or, after an incremental sync,
 * the org. Org and device are new for each test, and the helpers use the current pair.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ExplorerDevice } from "#modules/com.tarvonel.client.asterwell.sync/src/testing/explorer-device";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { ExplorerConfiguration } from "../configuration/explorer-configuration.ts";
import { explorer } from "../explorer.ts";
import type { SaveQuestion } from "../requests.ts";
import { ApplyFieldUpdate } from "./apply-field-update.ts";
import { CloneRecord } from "./clone-records.ts";
import { CreateRecords } from "./create-records.ts";
import { DeleteRecords } from "./delete-records.ts";
import { GetAllChildIBs } from "./get-all-child-ibs.ts";
import { GetPageData } from "./get-page-data.ts";
import { GetPageLayout } from "./get-page-layout.ts";
import { SaveMultipleRecords } from "./save-multiple-records.ts";
import { SaveRecord } from "./save-record.ts";
import { GetSyncConflicts } from "./sync-conflicts.ts";
import { UpdateIBHierarchy } from "./update-ib-hierarchy.ts";

const MACHINE = "ZAVAZ__Installed_Product__c";
const PLACE = "ZAVAZ__Site__c";
/** A filling machine, the pump in it, and the seal kit in the pump. */
const [FILLER, PUMP, SEAL] = [1, 2, 3].map((number) => `a0I00000000000${number}EAA`) as [string, string, string];

let org: Org;
let device: ExplorerDevice;

/** A stand-alone explorer. */
beforeEach(async () => {
  org = await startOrg();
  device = await ExplorerDevice.start(org);
  // The sync names just FILLER, yet the tests also find PUMP and SEAL on the device, since a
  // machine comes with its parts.
  await device.sync({ type: "initial", IBs: [FILLER] });
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

/**
 * Signs in and asks the org itself, so that a test sees what has arrived there and not what the
 * device holds.
 */
async function atOrg(q: string): Promise<object[]> {
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  return (await (await signIn(org)).get<{ records: object[] }>(path)).body.records;
}

/**
 * A record is listed as long as a change of it waits to be sent, so an empty list after a sync
 * means that nothing was left behind.
 */
const logged = () => device.read<{ Id: string }>("SELECT Id FROM ClientSyncLog").map(({ Id }) => Id);

it("changes the tree, and the next sync sends that", async () => {
  const [hall, shed] = await ask(CreateRecords, { objectName: PLACE, records: [{ Name: "Hall 3" }, { Name: "Shed" }] });
  const copy = await ask(CloneRecord, { objectName: MACHINE, targetId: FILLER, cascade: true });
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: copy!.Id, Site: hall!.Id } });
  expect(await ask(DeleteRecords, { node: { id: shed!.Id, nodeType: "LOCATION" } })).toBe(true);
  expect(await device.sync({ type: "incremental" })).toMatchObject({ type: "complete" });

  // The copy bears the same name as FILLER, so the query picks by the new place. The move named
  // the copy alone; both parts have to follow it and name it as topmost, while the copy itself
  // names none.
  const part = { ZAVAZ__Top_Level__r: { Name: "FM-20 No. 1001" } };
  const machines = `SELECT Name, ZAVAZ__Top_Level__r.Name FROM ${MACHINE}`;
  expect(await atOrg(`${machines} WHERE ZAVAZ__Site__r.Name = 'Hall 3' ORDER BY Name`)).toMatchObject([
    { Name: "Dosing Pump No. 2001", ...part },
    { Name: "FM-20 No. 1001", ZAVAZ__Top_Level__r: null },
    { Name: "Seal Kit", ...part },
  ]);
  expect(logged()).toEqual([]);
  // The same question was answered with true for the shed, which no sync had sent. The hall is
  // known to the org by now, so it stays.
  expect(await ask(DeleteRecords, { node: { id: hall!.Id, nodeType: "LOCATION" } })).toBe(false);
});

it("brings a machine that wasn't on the device when another becomes a part of it", async () => {
  const Parent = "a0I000000000006EAA";
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: PUMP, Parent } });
  await device.sync({ type: "incremental" });
  // SEAL isn't named in the move. It is found here by its topmost machine, which has to change
  // along with that of PUMP.
  const tree = `SELECT Id FROM ${MACHINE} WHERE Id = '${Parent}' OR ZAVAZ__Top_Level__c = '${Parent}' ORDER BY Id`;
  expect(device.read(tree)).toEqual([PUMP, SEAL, Parent].map((Id) => ({ Id })));
});

it("sends copies of machines that the office has put into themselves, or that are parts and called topmost", async () => {
  // SQL writes these links directly, since a move refuses to make a machine a part of itself. A
  // walk along the parents has to end although SEAL is its own parent.
  device.run(`UPDATE ${MACHINE} SET ZAVAZ__Parent__c = Id WHERE Id = '${SEAL}'`);
  device.run(`UPDATE ${MACHINE} SET ZAVAZ__Top_Level__c = Id WHERE Id = '${PUMP}'`);
  for (const targetId of [SEAL, FILLER]) await ask(CloneRecord, { objectName: MACHINE, targetId, cascade: true });
  await device.sync({ type: "incremental" });
  expect(logged()).toEqual([]);
});

it("moves no machine to another place when the technician may only read where it stands", async () => {
  const move = (record: object) => ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: SEAL, ...record } });
  const Site = "a0S000000000002EAA";
  await move({ Site, Parent: PUMP }); // it is there already
  const { fields } = await shareDescribe(MACHINE);
  // The describe is shared, so changing this object also takes the right from the operations that
  // are asked afterwards.
  Object.assign(fields.find(({ name }) => name === "ZAVAZ__Site__c")!, { updateable: false });
  // Array elements are evaluated in order, so the log is read after the move has ended. That it is
  // empty also shows that the first move, to where SEAL already stood, has logged nothing.
  expect([await move({ Site: "a0S000000000001EAA" }), logged()]).toEqual([false, []]);
  // Site is named but keeps its value, so the missing right doesn't matter and the new parent is
  // accepted.
  expect([await move({ Site, Parent: FILLER }), logged()]).toEqual([true, [SEAL]]);
});

it("changes and moves no machine that the technician may only have made", async () => {
  const mappingFields = [{ targetField: "ZAVAZ__Status__c", value: "7" }];
  configure({ mappings: [{ name: "Status", targetObjectName: MACHINE, mappingFields }] });
  const [own] = await ask(CreateRecords, { objectName: MACHINE, records: [{ Name: "Own" }] });
  // The object loses the right while its fields stay updateable, so in ApplyFieldUpdate the status
  // is still usable and hasRight decides for each record. For SEAL 0 of 1 edits are taken, which
  // gives false; for the machine made here it is 1 of 1.
  Object.assign(await shareDescribe(MACHINE), { updateable: false });
  const inspect = (Id: string) => ask(ApplyFieldUpdate, { targetIds: [Id], mapName: "Status", cascade: false });
  const move = (Id: string) => ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id, Parent: FILLER } });
  expect([await inspect(SEAL), await move(SEAL)]).toEqual([false, false]);
  expect([await inspect(own!.Id), await move(own!.Id)]).toEqual([true, true]);
  expect(logged()).toEqual([own!.Id]);
});

it("sends only what a move has changed", async () => {
  const Site = "a0S000000000002EAA";
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: SEAL, Parent: FILLER, Top_Level: FILLER, Site } });
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: PUMP, Parent: FILLER, Top_Level: FILLER, Site } });
  // SEAL moves from PUMP to FILLER but keeps its topmost machine and its place, so its entry holds
  // the parent alone. PUMP was already where it is put and gets no entry.
  expect(device.read("SELECT Id, Fields FROM ClientSyncLog")).toEqual([
    { Id: SEAL, Fields: expect.stringMatching(/^\{"ZAVAZ__Parent__c":"[^"]*"\}$/) },
  ]);
});

it("checks a machine by its record type, also where no other one here has that", async () => {
  const RecordTypeId = "012000000000022AAA";
  // The rule compares the type with a name, while the record holds an id. Without this row the
  // table of record names can't lead from one to the other.
  device.run(`DELETE FROM SFRecordName WHERE Id = '${RecordTypeId}'`);
  const header = { objectName: MACHINE, errorMessage: "No component", messageType: "Error" };
  const isComponent = { operator: "eq", value: "Component", parameterType: "Value", fieldType: "REFERENCE" };
  const outcome = await ask(SaveRecord, {
    objectName: MACHINE,
    meta: [{ name: "RecordTypeId", type: "reference", referenceTo: ["RecordType"] }] as SaveQuestion["meta"],
    record: { Id: FILLER, RecordTypeId },
    dataValidationRules: [{ header, details: [{ field: "RecordTypeId", ...isComponent }] }],
    requiredFields: {},
  });
  expect(outcome.errors).toMatchObject([{ message: "No component" }]);
});

/**
 * Replaces the user's stored configuration, so that there is one row of this type however often a
 * test calls this.
 */
function configure(configuration: ExplorerConfiguration): void {
  device.run("DELETE FROM Configuration WHERE Type = 'user'");
  device.run(insertInto("Configuration", { Type: "user", Value: JSON.stringify(configuration) }));
}

it("keeps a machine back until it has what its page asks for, wherever else it is changed", async () => {
  const name = "ZAVAZ__Serial_Lot_Number__c";
  const mappings = ["Status", "Serial_Lot_Number"].map((field) => ({
    name: field,
    targetObjectName: MACHINE,
    mappingFields: [{ targetField: `ZAVAZ__${field}__c`, value: "7" }],
  }));
  configure({ ibPriorityFields: [{ name, priority: 1, required: true }], mappings });
  const meta = [{ name, type: "string" }] as SaveQuestion["meta"];
  const question = { objectName: MACHINE, meta, dataValidationRules: [], requiredFields: { [name]: true } };
  // The empty number holds FILLER back. Neither the move nor the map for the status supplies it,
  // so the log mustn't name FILLER until the other map writes "7".
  await ask(SaveRecord, { ...question, record: { Id: FILLER, [name]: "" } });
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Site: "a0S000000000002EAA" } });
  await ask(ApplyFieldUpdate, { targetIds: [FILLER], mapName: "Status", cascade: false });
  expect(logged()).not.toContain(FILLER);
  await ask(ApplyFieldUpdate, { targetIds: [FILLER], mapName: "Serial_Lot_Number", cascade: false });
  expect(logged()).toContain(FILLER);

  const records = [{ Name: "Waits for a day" }, { Name: "Waits for nothing that the org alone writes" }];
  const [pump, valve] = await ask(CreateRecords, { objectName: MACHINE, records });
  // Asks for a field that isn't in the question's meta, so the saved values alone don't tell
  // whether it is filled.
  const number = (Id: string, wanted: string) =>
    ask(SaveRecord, { ...question, record: { Id, [name]: "8" }, requiredFields: { [wanted]: true } });
  await number(pump!.Id, "ZAVAZ__Date_Installed__c");
  const requiredFields = { ZAVAZ__Wear__c: true };
  // Wear is filled, then emptied, and the last save doesn't mention it. SEAL has to be kept back
  // after that too, which takes a look at what is stored.
  for (const changed of [{ ZAVAZ__Wear__c: 5 }, { ZAVAZ__Wear__c: "" }, { Name: "Waits for a number" }]) {
    const meta = Object.keys(changed).map((field) => ({ name: field, readOnly: false }));
    await ask(SaveRecord, { ...question, meta, record: { Id: SEAL, ...changed }, requiredFields });
  }
  await number(valve!.Id, "SystemModstamp");
  // The first new machine lacks its day and SEAL its wear, so both wait. SystemModstamp is written
  // by the org alone, so waiting for it would never end.
  expect(logged()).toEqual([FILLER, valve!.Id]);
});

it("sends the values that the office has named for customers", async () => {
  const mappingFields = [{ targetField: "Phone", value: "+49 431 1" }];
  configure({ mappings: [{ name: "MOVED", targetObjectName: "Account", mappingFields }] });
  // The object comes from the map's targetObjectName, so an account's id works as well as a
  // machine's. Without cascade no family of machines is looked up.
  await ask(ApplyFieldUpdate, { targetIds: ["001000000000001AAA"], mapName: "MOVED", cascade: false });
  await device.sync({ type: "incremental" });
  expect(await atOrg("SELECT Phone FROM Account WHERE Id = '001000000000001AAA'")).toMatchObject([
    { Phone: "+49 431 1" },
  ]);
  expect(logged()).toEqual([]);
});

it("notes which new records of Ferrodesk are missing at the org, as long as they are referred to", async () => {
  const place = (Site: string) => ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: SEAL, Site } });
  const noted = () => device.read("SELECT local_id, parent_record_id, parent_field_name FROM SyncDependentLog");
  await place("a0S_local_7_1");
  expect(noted()).toEqual([{ local_id: "a0S_local_7_1", parent_record_id: SEAL, parent_field_name: "ZAVAZ__Site__c" }]);
  // With an id of the org in the field there is nothing left to wait for, so the note has to go.
  await place("a0S000000000002EAA");
  expect(noted()).toEqual([]);
});

// The reads are functions because this table is built before beforeEach has started a device, and
// because each runs twice.
it.each<[string, () => PromiseLike<unknown>]>([
  ["a record", () => ask(GetPageData, { objectName: MACHINE, id: SEAL })],
  ["its page", () => ask(GetPageLayout, { objectName: MACHINE })],
  ["what the org has refused", () => ask(GetSyncConflicts, undefined)],
])("shows %s also when a read fails once", async (_, read) => {
  // Gives GetSyncConflicts something to answer with. Otherwise a failed read that came back empty
  // would look like an undisturbed one.
  device.run(insertInto<string>("ClientSyncConflict", { Id: SEAL, ObjectName: MACHINE, Type: "error" }));
  const undisturbed = await read();
  device.requestsBeforeFailure = 0;
  expect(await read()).toEqual(undisturbed);
});

it("answers other modules that name no record, says what isn't saved, and saves what comes after", async () => {
  const told = vi.spyOn(explorer(), "showQuickMessage");
  // Calls performAsync with a callback, as other modules do. If an operation didn't call result,
  // the promise would stay open and the test would run out of time.
  const answerTo = (Operation: new () => { performAsync(...asked: never[]): void }, request: object) => {
    return new Promise((result) => {
      new Operation().performAsync({ context: {}, objectName: MACHINE, ...request } as never, { result } as never);
    });
  };
  expect(await answerTo(GetAllChildIBs, {})).toEqual([]);
  expect(told).not.toHaveBeenCalled();
  const save = (...records: object[]) => answerTo(SaveMultipleRecords, { meta: [{ name: "ZAVAZ__Site__c" }], records });
  await save({ ZAVAZ__Site__c: "" });
  await answerTo(CloneRecord, { cascade: true });
  expect(await answerTo(DeleteRecords, { node: { nodeType: "IB" } })).toBe(false);
  // One message each for the record without an Id, the copy without a target and the deletion
  // without an id. The question for parts has caused none.
  expect(told).toHaveBeenCalledTimes(3);
  await save({ Id: FILLER, ZAVAZ__Site__c: "" });
  expect(logged()).toContain(FILLER);
});
