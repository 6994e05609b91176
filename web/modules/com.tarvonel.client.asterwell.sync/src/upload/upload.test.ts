/*
 * Runs whole syncs of a test device against a test org and compares what both sides hold
 * afterwards: the org's records, the device's tables, and the lists of waiting changes and open
 * questions. Before each test a new org is started and the device downloads one machine with its
 * parts; the test then edits on the device, at the office or on both, and syncs. Trouble comes
 * from `org.switches.mishaps`, from functions in `org.ownCode`, and from spies on prototypes that
 * let something happen in the middle of a sync. A question is usually answered by writing an
 * `Action` into `ClientSyncConflict`, which a later sync carries out, so many tests sync twice or
 * more.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { holdEdit, readHeldEdit } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/held-edits";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { explorer } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { DeleteRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/delete-records";
import { GetTopLevelIBs } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/get-top-level-ibs";
import { SaveRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/save-record";
import {
  GetSyncConflicts,
  UpdateSyncConflicts,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/sync-conflicts";
import { UpdateIBHierarchy } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/update-ib-hierarchy";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { Rights } from "#org/crm/rights";
import { passSeconds } from "#org/crm/times";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import { signIn, type Visitor } from "#org/testing/visitor";
import { SyncRun } from "../sync-run.ts";
import { ExplorerDevice } from "../testing/explorer-device.ts";

const MACHINE = "ZAVAZ__Installed_Product__c";
const PLACE = "ZAVAZ__Site__c";
/**
 * The machine that the device has from the start, named "FM-20 No. 1001" and standing in the place
 * "Filling Hall". Two records below it come along: "Dosing Pump No. 2001" (ending in 002EAA) and,
 * inside that pump, "Seal Kit" (003EAA). Many tests count on these three names, ids and links.
 */
const FILLER = "a0I000000000001EAA";

let org: Org;
let office: Visitor;
let device: ExplorerDevice;

// The order matters: the device needs a running org, and the first sync gives it the records that
// the tests edit. Without that sync, an update of `FILLER` would concern a record that the device
// doesn't have.
beforeEach(async () => {
  org = await startOrg();
  office = await signIn(org);
  device = await ExplorerDevice.start(org);
  await device.sync({ type: "initial", IBs: [FILLER] });
});

// The device is stopped first, since it is the one that sends requests to the org.
afterEach(async () => {
  device.stop();
  await org.stop();
});

/**
 * Asks as the office, independently of what the device has stored. The answer is sorted by name
 * even where `Name` isn't among the fields, so expected lists have to be in that order: the dosing
 * pump comes before `FILLER`, and that before the seal kit. The records also carry an `attributes`
 * member, which is why they are mostly compared with `toMatchObject`.
 */
async function atOrg(object: string, where: string, fields = "Name"): Promise<Record<string, unknown>[]> {
  const q = `SELECT ${fields} FROM ${object} WHERE ${where} ORDER BY Name`;
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  return (await office.get<{ records: Record<string, unknown>[] }>(path)).body.records;
}

/**
 * Writes through `SyncData`, so that the record is also noted as waiting to be sent; `device.run`
 * would only alter the table. An id with "_local_" in it stands for a record that has no id from
 * the org yet. A record without its required name is kept in `ClientSyncLogTransient` instead of
 * `ClientSyncLog`.
 */
function make(objectName: string, Id: string, values: Record<string, string>): Promise<void> {
  return SyncData.writeRecords([{ objectName, operation: "insert", values: { Id, ...values } }]);
}

/**
 * Logs an edit of the given fields alone, and leaves the others out of it. An empty text empties a
 * field, which the org then has as null.
 */
function change(objectName: string, Id: string, values: Record<string, string>): Promise<void> {
  return SyncData.writeRecords([{ objectName, operation: "update", values: { Id, ...values } }]);
}

/** The technician and the office type into the same field of a machine, unless the office is to change something else there. */
async function disagreeAbout(Id: string, there: Record<string, unknown> = { ZAVAZ__Wear__c: 3 }): Promise<void> {
  // With the default, the wear is "12" here and 3 there, which can't be merged. With another
  // `there`, the wear is still typed here but isn't disputed; the question then comes from an edit
  // that the test has made before, such as a move or a sale.
  await change(MACHINE, Id, { ZAVAZ__Wear__c: "12" });
  await (await Office.open(org)).change(MACHINE, { Id, ...there });
}

/** Calls `act` each time the org has carried out a request, before its answer arrives. */
function beforeAnswers(act: () => unknown) {
  // The real method is taken before the spy replaces it; otherwise the replacement would call
  // itself without end. It is applied to the same `SyncRun`, since it works on that object's
  // state.
  const { askService } = SyncRun.prototype;
  return vi.spyOn(SyncRun.prototype, "askService").mockImplementation(async function (this: SyncRun, ...question) {
    const answer = await askService.apply(this, question);
    // At this point the org has saved what it was sent, but the device doesn't know yet, and it
    // has to wait until `act` is done. If the request itself fails, `act` isn't called.
    await act();
    return answer;
  } as typeof askService);
}

/**
 * What is still to be sent and is complete enough for it. Records that lack something required
 * don't show up here, but in `ClientSyncLogTransient`.
 */
const waiting = () => device.read("SELECT Id, Pending FROM ClientSyncLog ORDER BY Id");
/**
 * The questions and refusals that are open. An empty `Action` means that the technician hasn't
 * decided yet.
 */
const conflicts = () => device.read("SELECT Id, Type, Message, Action FROM ClientSyncConflict");

it("sends records after those to which they refer, and an incomplete one with all below it when it is complete", async () => {
  const [place, part, machine] = ["a0S_local_1_1", "a0I_local_1_2", "a0I_local_1_3"] as const;
  // The records are made in the reverse of the order in which they can be sent: the seal refers to
  // the pump, the pump to the place, and the place has no name yet.
  await make(MACHINE, part, { Name: "Seal", ZAVAZ__Parent__c: machine, ZAVAZ__Top_Level__c: machine });
  await make(MACHINE, machine, { Name: "Pump", ZAVAZ__Site__c: place });
  await make(PLACE, place, {});
  await device.sync({ type: "incremental" });
  // The nameless place holds back the pump, and the pump the seal. Only the two machines are
  // listed, as the place itself is incomplete.
  expect(waiting()).toEqual([part, machine].map((Id) => ({ Id, Pending: "true" })));

  await change(PLACE, place, { Name: "Hall 3" });
  const { state } = await device.sync({ type: "incremental" });
  // One sync is enough for all three levels once the name is there, and the map shows the order of
  // sending: place, pump, seal.
  expect(state!.insertRecordsMap.map(({ localId }) => localId)).toEqual([place, machine, part]);
  const fields = "Name, ZAVAZ__Parent__r.Name, ZAVAZ__Top_Level__r.Name, ZAVAZ__Site__r.Name";
  expect(await atOrg(MACHINE, "Name IN ('Seal', 'Pump')", fields)).toMatchObject([
    { Name: "Pump", ZAVAZ__Parent__r: null, ZAVAZ__Site__r: { Name: "Hall 3" } },
    { Name: "Seal", ZAVAZ__Parent__r: { Name: "Pump" }, ZAVAZ__Top_Level__r: { Name: "Pump" } },
  ]);
  expect(waiting()).toEqual([]);
});

it("ends, and sends nothing, where it is asked for no record in particular", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  // An empty list of ids means no record at all, not all of them. The pump must still be waiting
  // afterwards, and the run must come to an end.
  const end = await device.sync({ type: "insert_local_records", recordIds: [] });
  expect([end.type, waiting().length]).toEqual(["complete", 1]);
});

it("sends again, without a question, what the org can't save just because somebody else is saving there", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  await change(MACHINE, FILLER, { Name: "Filler 9" });
  const saved = new Set();
  // Refuses the first attempt to save each name and lets the second pass. The name has to be
  // remembered before the refusal is thrown, or else it would be refused for ever. Here "Pump" and
  // "Filler 9" are each refused once, so that both a new record and a change go through this.
  org.ownCode.push(({ object, record }) => {
    if (object !== MACHINE || saved.has(record["Name"])) return undefined;
    saved.add(record["Name"]);
    throw new Refusal(400, "UNABLE_TO_LOCK_ROW, unable to obtain exclusive access to this record");
  });
  await device.sync({ type: "incremental" });
  // After a single sync nothing waits and nothing is asked, so the second attempt must have been
  // made within that same run.
  expect([waiting(), conflicts()]).toEqual([[], []]);
  expect(await atOrg(MACHINE, "Name IN ('Filler 9', 'Pump')")).toHaveLength(2);
});

it("asks the technician nothing where the org's own code stumbles only once over a record", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  await change(MACHINE, FILLER, { Name: "Filler 9" });
  // One mishap for the new record and one for the changed one, each used up after one time. Both
  // ways of sending have to try again before they bother the technician.
  for (const on of ["Pump", "Filler 9"]) org.switches.mishaps.push({ kind: "trigger fails", on, times: 1 });
  await device.sync({ type: "incremental" });
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it.each(["before", "after"])("keeps an edit that the rules hold back %s its records get their ids", async (when) => {
  const [place, machine] = ["a0S_local_1_1", "a0I_local_1_2"];
  await make(PLACE, place, { Name: "Hall 3" });
  await make(MACHINE, machine, { Name: "New pump" });
  // The held value is itself the local id of a new place. When the ids arrive, two things have to
  // be translated: the id under which the edit is kept, and the place inside it.
  const hold = () => holdEdit(machine, { ZAVAZ__Site__c: ["", place] });
  if (when === "before") await hold();
  const { state } = await device.sync({ type: "incremental" });
  if (when === "after") await hold();
  // From local ids to the org's, as the sync has reported them. In the case "after", the edit is
  // held under a local id that is already out of date, and must be found under the new one all the
  // same.
  const ids = Object.fromEntries(state!.insertRecordsMap.map(({ localId, remoteId }) => [localId, remoteId]));
  device.openPage();
  expect(await readHeldEdit({ Id: ids[machine]! })).toMatchObject({ edited: { ZAVAZ__Site__c: ids[place] } });
});

it("forgets an edit that the rules hold back when the device is filled anew: it may be a colleague's", async () => {
  // The edit belongs to a record that the reset brings back under the same id. If it were kept, it
  // would turn up again on that machine.
  await holdEdit(FILLER, { Name: ["", "New pump"] });
  await device.sync({ type: "reset", IBs: [FILLER] });
  expect(await readHeldEdit({ Id: FILLER })).toBeUndefined();
});

it.each([
  { kind: "answer lost", forgetsLocalIds: false },
  { kind: "nothing to say", forgetsLocalIds: false },
  { kind: "answer lost", forgetsLocalIds: true },
  { kind: "nothing to say", forgetsLocalIds: true },
] as const)("takes two machines that look alike for two: %o", async ({ kind, forgetsLocalIds }) => {
  // Decides how a repeated sending is told from a new one: either by the local ids, or by
  // searching the org for records that look like those sent, as `findTaken` does.
  org.switches.forgetsLocalIds = forgetsLocalIds;
  org.ownCode.push(({ record }) => {
    record["Name"] = String(record["Name"]).trim(); // many orgs trim texts
  });
  // The blank at the end is removed by the org, so "Twin " is stored as "Twin". `findTaken` trims
  // both sides before it compares them; an exact comparison would find neither machine, and both
  // would be sent a second time.
  for (const Id of ["a0I_local_2_1", "a0I_local_2_2"]) await make(MACHINE, Id, { Name: "Twin " });
  org.switches.mishaps.push({ kind, on: "insertRecords", times: 1 });
  await device.sync({ type: "incremental" });
  // Four would mean that both were sent twice, and one that the second was taken for the first.
  // `findTaken` avoids the latter by striking a record off its list once it has been matched.
  expect(await atOrg(MACHINE, "Name = 'Twin'")).toHaveLength(2);
  // On the device, too, there must be two machines with ids of their own from the org, and with
  // the text as the org has trimmed it.
  expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Twin' AND Id NOT LIKE '%local%'`)).toHaveLength(2);
});

it.each([true, false])(
  "sends all others, once, where one new record makes the org stumble: %o",
  async (forgetsLocalIds) => {
    org.switches.forgetsLocalIds = forgetsLocalIds;
    device.choice = "onRetry";
    const names = ["Twin", "Twin", "Poison", "Twin", "Twin"];
    for (const [index, Name] of names.entries()) await make(MACHINE, `a0I_local_8_${index}`, { Name });
    // The mishap for "Poison" has no `times` and so lasts until it is removed, while the answer
    // gets lost twice on top of it. The other four must get through in spite of both.
    org.switches.mishaps.push(
      { kind: "trigger fails", on: "Poison" },
      { kind: "answer lost", on: "insertRecords", times: 2 },
    );
    expect((await device.sync({ type: "incremental" })).type).toBe("complete");
    const reason = { Id: "a0I_local_8_2", Type: "error", Message: "APEX_ERROR: A trigger has failed", Action: "" };
    expect(conflicts()).toEqual([reason]);
    expect(waiting()).toMatchObject([{ Id: reason.Id }]);
    // Four, although the answers for them got lost: none of the twins is missing, and none was
    // saved again when the sending was repeated.
    expect(await atOrg(MACHINE, "Name = 'Twin'")).toHaveLength(4);
    expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Twin' AND Id NOT LIKE '%local%'`)).toHaveLength(4);

    // With the obstacle gone, the next sync must send the last record and clear the complaint
    // about it, without any decision by the technician.
    org.switches.mishaps.length = 0;
    await device.sync({ type: "incremental" });
    expect([...conflicts(), ...waiting()]).toEqual([]);
  },
);

it("gives new machines their own ids, too, when the org answers for them in another order", async () => {
  const ids = ["a0I_local_3_1", "a0I_local_3_2"];
  for (const Id of ids) await make(MACHINE, Id, { Name: `Pump ${Id}` });
  const { askService } = SyncRun.prototype;
  const asking = vi.spyOn(SyncRun.prototype, "askService").mockImplementation(async function (
    this: SyncRun,
    ...question
  ) {
    const answer = await askService.apply(this, question);
    const { recordsStatus = [] } = answer as { recordsStatus?: object[] };
    // Puts the local ids into the answers and then turns their order round, so that the answer for
    // a0I_local_3_2 comes first. Whoever matched answers to records by position would give each
    // machine the other's id.
    return { recordsStatus: recordsStatus.map((status, at) => ({ ...status, localId: ids[at] })).reverse() };
  });
  const { state } = await device.sync({ type: "incremental" });
  asking.mockRestore();
  const machines = await atOrg(MACHINE, "Name LIKE 'Pump a0I%'", "Id, Name");
  const named = state!.insertRecordsMap.map(({ localId, remoteId }) => ({ Id: remoteId, Name: `Pump ${localId}` }));
  // The name of each machine contains its local id, so the org's own record shows whether the
  // reported pair is right: the record with the remote id must be called "Pump" plus that local
  // id.
  expect(machines).toMatchObject(named);
  // Two empty lists would match as well, so the number is checked separately.
  expect(named).toHaveLength(2);
});

it("sends a new machine whose record type the office has removed, and lets the org choose another one", async () => {
  // The org doesn't know the first record type, but it does know the second. The first machine
  // must arrive without one, and the second must keep its own; dropping the type from all records
  // would also clear the first problem, but lose that.
  await make(MACHINE, "a0I_local_7_1", { Name: "Pump", RecordTypeId: "012000000000099AAA" });
  await make(MACHINE, "a0I_local_7_2", { Name: "Seal", RecordTypeId: "012000000000022AAA" });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, "Name IN ('Pump', 'Seal')", "Name, RecordTypeId")).toMatchObject([
    { Name: "Pump", RecordTypeId: null },
    { Name: "Seal", RecordTypeId: "012000000000022AAA" },
  ]);
});

it.each(["this customer", "all customers"])("sends a new part whose customer is hidden: %s", async (hidden) => {
  const [Id, owner] = ["a0I_local_1_1", "001000000000002AAA"];
  const { viewOf, knows } = Rights.prototype;
  const viewing = vi.spyOn(Rights.prototype, "viewOf").mockImplementation(function (this: Rights, object) {
    const sees = viewOf.call(this, object);
    // Hides this one customer and leaves the other records to the real rule.
    return (record) => record["Id"] !== owner && sees(record);
  });
  const knowing = vi.spyOn(Rights.prototype, "knows").mockImplementation(function (this: Rights, object) {
    // In the second case the org doesn't even admit that there is such an object as the customer;
    // in the first it does, and only the record is missing.
    return knows.call(this, object) && !(object === "Account" && hidden === "all customers");
  });
  await make(MACHINE, Id, { Name: "Valve", ZAVAZ__Company__c: owner, ZAVAZ__Parent__c: FILLER });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id }]);
  // No decision is made in between. After the first sync the valve is listed with a problem, and
  // the second one has to get it to the org by itself, with its link to `FILLER` intact.
  await device.sync({ type: "incremental" });
  for (const restriction of [viewing, knowing]) restriction.mockRestore();
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const valves = device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Valve' AND ZAVAZ__Parent__c = '${FILLER}'`);
  expect(valves).toContainEqual({ Id: expect.stringMatching(/^a0I0/) });
});

it("knows a new machine again that others have changed before its id has arrived", async () => {
  await make(MACHINE, "a0I_local_2_3", { Name: "Pump" });
  org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords", times: 4 });
  // The answer is lost again and again, and the technician gives up trying. So the org has the
  // pump, while the device still knows it by its local id alone.
  device.choice = "onCancel";
  await device.sync({ type: "incremental" });
  const [taken] = await atOrg(MACHINE, "Name = 'Pump'", "Id");
  // Now the name differs from the one that was sent, and a comparison like that in `findTaken`,
  // which insists on the same name, would find nothing. The org has to recognise the machine by
  // its local id.
  await (await Office.open(org)).change(MACHINE, { Id: taken!["Id"] as string, Name: "Renamed" });
  await change(MACHINE, "a0I_local_2_3", { ZAVAZ__Status__c: "Retired" });
  org.switches.mishaps.length = 0;
  await device.sync({ type: "incremental" });
  // The record must be the same one as before, still with the others' name. A second one called
  // "Pump" would mean that it was sent as new again.
  expect(await atOrg(MACHINE, "Name IN ('Pump', 'Renamed')", "Id, Name")).toMatchObject([
    { ...taken, Name: "Renamed" },
  ]);
  expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name IN ('Pump', 'Renamed')`)).toEqual([{ Id: taken!["Id"] }]);
});

it.each(["trigger fails", "service fails"] as const)(
  "has new places as they were sent where the answer gets lost, and then the org's own code stumbles: %s",
  async (kind) => {
    const places = ["a0S_local_2_5", "a0S_local_2_6"] as const;
    for (const Id of places) await make(PLACE, Id, { Name: `Hall ${Id}`, ZAVAZ__City__c: "Kiel" });
    org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords" });
    await device.sync({ type: "incremental" });
    // The first by name is the one made as a0S_local_2_5, so `taken` and `places[0]` are the same
    // place.
    const [taken] = await atOrg(PLACE, "Name LIKE 'Hall a0S%'", "Id");
    // Both sides now change the city of the first place, after it was sent with "Kiel". If the
    // device sent the new text as part of the repeated insert, the others' text could be replaced
    // without a question.
    await change(PLACE, places[0], { ZAVAZ__City__c: "Typed here" });
    await (await Office.open(org)).change(PLACE, { Id: taken!["Id"] as string, ZAVAZ__City__c: "Typed there" });
    // Replaces the lost answer by a failure of the org's own code, three times, so that the
    // repeated sending goes wrong in another way than the first.
    org.switches.mishaps.splice(0, 1, { kind, on: "insertRecords", times: 3 });
    await device.sync({ type: "incremental" });
    // The question is about the org's id: in spite of the failures the device has learnt that the
    // place exists there.
    expect(conflicts()).toMatchObject([{ Id: taken!["Id"], Type: "conflict" }]);
    // The second place has also got to the org, so it can't be deleted like a record that exists
    // on the device alone.
    expect(await ask(DeleteRecords, { node: { id: places[1], nodeType: "LOCATION" } })).toBe(false);
    expect(await atOrg(PLACE, "Name LIKE 'Hall a0S%'", "ZAVAZ__City__c")).toMatchObject([
      { ZAVAZ__City__c: "Typed there" },
      { ZAVAZ__City__c: "Kiel" },
    ]);
  },
);

it("completes a new machine that the org has taken without an answer, and whose name was emptied since", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  org.switches.mishaps.length = 0;
  // Without its name the machine is incomplete and couldn't be sent as a new one. Yet the org
  // already has it, and the device must still find out its id.
  await change(MACHINE, "a0I_local_1_1", { Name: "" });
  const { state } = await device.sync({ type: "incremental" });
  const Id = state!.insertRecordsMap[0]!.remoteId;
  const incomplete = () => device.read("SELECT Id FROM ClientSyncLogTransient");
  // The change that lacks a name has moved on to the org's id. Left under the local one, it would
  // belong to a record that no longer exists.
  expect(incomplete()).toEqual([{ Id }]);
  await change(MACHINE, Id, { Name: "Pump 2" });
  await device.sync({ type: "incremental" });
  expect([...incomplete(), ...waiting()]).toEqual([]);
  // One machine with the new name: what was typed later has become a change of the record that the
  // org had taken.
  expect(await atOrg(MACHINE, "Name LIKE 'Pump%'")).toMatchObject([{ Name: "Pump 2" }]);
});

it("has a new machine once when a first sync brings it after its answer got lost", async () => {
  await make(MACHINE, "a0I_local_2_4", { Name: "Pump", ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER });
  org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  const [sent] = device.read<{ Value: string }>("SELECT Value FROM ClientCache WHERE Key = 'UnansweredInserts'");
  // The stored attempt holds the values with which `findTaken` compares later. A field that nobody
  // has filled in must not be among them, since an empty text would count as unlike a box that the
  // org has ticked.
  expect(sent!.Value).not.toContain("ZAVAZ__IsSwapped__c"); // the org may tick it by default
  org.switches.mishaps.length = 0;
  // The new machine is a part of `FILLER`, so this sync downloads it under the org's id while the
  // local copy is still there. Both have to become one.
  await device.sync({ type: "initial", IBs: [FILLER] });
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Pump'`)).toHaveLength(1);
});

it("doesn't take an earlier place that a purge has removed for a new one that the org has never got", async () => {
  org.switches.forgetsLocalIds = true;
  await make(PLACE, "a0S_local_6_1", { Name: "Hall" });
  await device.sync({ type: "incremental" });
  // Removes the first hall from the device without logging a deletion, so that the org still has
  // it and the device can't know it by its own tables.
  device.run(`DELETE FROM ${PLACE} WHERE Name = 'Hall'`);
  await make(PLACE, "a0S_local_6_2", { Name: "Hall" });
  // The org turns the second hall down once without saving it. A search among the technician's own
  // records then finds the first hall, which has the same name and was created at the very time
  // stored in `since`.
  org.switches.mishaps.push({ kind: "busy", on: "insertRecords", times: 1 });
  await device.sync({ type: "incremental" });
  // `findTaken` leaves out the ids in `earlier`, and so the first hall isn't taken for the second.
  // Otherwise the second would get the first one's id and never be sent.
  expect(await atOrg(PLACE, "Name = 'Hall'")).toHaveLength(2);
});

it("sends a new machine after one with nearly the same name has got to the org from Ferrodesk", async () => {
  org.switches.forgetsLocalIds = true;
  await make(MACHINE, "a0I_local_6_3", { Name: "Pump 1.1" });
  org.switches.mishaps.push({ kind: "busy", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  org.switches.mishaps.length = 0;
  // Signs in as the technician himself. The search goes by the creator, so this machine is among
  // those found, and the name alone can tell that it isn't the one that was tried before.
  const application = await signIn(org, "tech@demo.example");
  await application.post(`/services/data/v60.0/sobjects/${MACHINE}`, { Name: "Pump 11" });
  await device.sync({ type: "incremental" });
  // If points were ignored in the comparison, "Pump 1.1" and "Pump 11" would be the same, and the
  // new machine would wrongly count as already there.
  expect(await atOrg(MACHINE, "Name LIKE 'Pump 1%'")).toMatchObject([{ Name: "Pump 1.1" }, { Name: "Pump 11" }]);
});

it("sends the new records that Ferrodesk needs, and nothing else", async () => {
  const [place, machine] = ["a0S_local_3_1", "a0I_local_3_2"] as const;
  await make(PLACE, place, { Name: "Hall 4" });
  await make(MACHINE, machine, { Name: "Fan", ZAVAZ__Site__c: place });
  await make(MACHINE, "a0I_local_3_3", { Name: "Other fan" });
  // Only the machine is asked for, but it can't be sent without the place to which it refers. The
  // place therefore goes first, and the other fan stays behind.
  const { state } = await device.sync({ type: "insert_local_records", recordIds: [machine] });
  expect(state!.insertRecordsMap.map(({ localId }) => localId)).toEqual([place, machine]);
  expect(waiting()).toMatchObject([{ Id: "a0I_local_3_3" }]);
  // The caller may still use the local id after the machine has been sent. It gets the same pair
  // of ids as before, now for the machine alone, since nothing had to be sent along.
  const again = await device.sync({ type: "insert_local_records", recordIds: [machine] });
  expect(again.state!.insertRecordsMap).toEqual(state!.insertRecordsMap.slice(1));
});

it("lets the technician give up what the org refuses, and what others have changed", async () => {
  await make(PLACE, "a0S_local_4_1", { Name: "Hall 5", ZAVAZ__Account__c: "nobody" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  // The name is changed on both sides, the status only there. That is why the list further down
  // shows the name as disputed, and not the status.
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there", ZAVAZ__Status__c: "Retired" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toEqual([
    { Id: "a0S_local_4_1", Type: "error", Message: "Account: there is no record nobody", Action: "" },
    { Id: FILLER, Type: "conflict", Message: "Conflict: Record modified online", Action: "" },
  ]);
  // The refused place becomes incomplete while the technician has it before him. It must stay in
  // the list as a new record, so that he can still give it up.
  await change(PLACE, "a0S_local_4_1", { Name: "" });
  const shown = await ask(GetSyncConflicts, undefined);
  // a new record has no version in the org to go back to
  expect(shown.map(({ Operation }) => Operation)).toEqual(["insert", "update"]);
  expect(shown.map(({ disputed }) => disputed)).toEqual([undefined, { Name: "Typed there" }]);
  // Gives up both at once: the refused new record is to be deleted, and for the disputed one the
  // org's version is to be taken.
  device.run("UPDATE ClientSyncConflict SET Action = IIF(Type = 'error', 'CLIENT_DELETE', 'SERVER_OVERRIDE')");
  await device.sync({ type: "incremental" });
  const places = device.read(`SELECT Id FROM ${PLACE} WHERE Id = 'a0S_local_4_1'`);
  expect([...conflicts(), ...waiting(), ...places]).toEqual([]);
  // The machine gets the org's whole version, including the status that was never disputed.
  expect(device.read(`SELECT Name, ZAVAZ__Status__c AS status FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toEqual([
    { Name: "Typed there", status: "Retired" },
  ]);
});

it.each([
  { meanwhile: "nothing else happens", there: { Name: "Typed there", ZAVAZ__Serial_Lot_Number__c: "77" } },
  { meanwhile: "others go on typing there", there: { Name: "Typed later", ZAVAZ__Serial_Lot_Number__c: "77" } },
  { meanwhile: "the power goes once the org's version is here", there: { ZAVAZ__Serial_Lot_Number__c: "77" } },
])("only gives up the disputed field when $meanwhile", async ({ meanwhile, there }) => {
  const other = await Office.open(org);
  // Two fields are typed, and only the name will be disputed. The number 77 must survive the
  // decision and still be sent.
  await change(MACHINE, FILLER, { Name: "Typed here", ZAVAZ__Serial_Lot_Number__c: "77" });
  await other.change(MACHINE, { Id: FILLER, Name: "Typed there", ZAVAZ__Status__c: "Retired" });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  passSeconds(2);
  if (meanwhile.includes("others")) await other.change(MACHINE, { Id: FILLER, Name: "Typed later" });
  if (meanwhile.includes("power")) {
    // Cuts off the sending of changes, while downloads still work. The org's version then replaces
    // the disputed name on the device, but the 77 isn't sent yet and must still be known in the
    // next sync.
    org.switches.mishaps.push({ kind: "cut", on: "updateRecords", times: 9 });
    await device.sync({ type: "incremental" });
    org.switches.mishaps.length = 0;
  }
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  // The later entries win. Where others went on typing, `there` replaces "Typed there" by "Typed
  // later"; in the case of the lost power it only adds the number.
  const all = { Name: "Typed there", ZAVAZ__Status__c: "Retired", ...there };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(all).join())).toMatchObject([all]);
  expect(device.read(`SELECT * FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toMatchObject([all]);
});

it.each(["before the next sync", "during that sync"])(
  "asks again if the technician types into a disputed field that he has given up, %s",
  async (when) => {
    await change(MACHINE, FILLER, { Name: "Typed here", ZAVAZ__Serial_Lot_Number__c: "77" });
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there" });
    await device.sync({ type: "incremental" });
    device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
    const type = () => change(MACHINE, FILLER, { Name: "Typed again" });
    if (when.startsWith("before")) await type();
    else {
      // Typing at this moment falls between the download and the sending. The decision was made
      // about the earlier text, but the sync already works with it.
      const { getServerUser } = SyncRun.prototype; // called once everything has been downloaded
      vi.spyOn(SyncRun.prototype, "getServerUser").mockImplementationOnce(async function (this: SyncRun) {
        await type();
        return getServerUser.call(this);
      });
    }
    // The second run shows that the question stays open, and that the old decision isn't carried
    // out late.
    for (const _ of [1, 2]) await device.sync({ type: "incremental" });
    const [shown] = await ask(GetSyncConflicts, undefined);
    // The decision is used up, so `Action` is empty again, and the new text stands against the
    // org's. Neither side has lost anything.
    expect(shown).toMatchObject({ Action: "", record: { Name: "Typed again" }, disputed: { Name: "Typed there" } });
    expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed there" }]);
  },
);

it.each(["after a sync", "during a sync"])(
  "takes a decision only about the fields that the list has shown, if it is made %s that finds another one",
  async (when) => {
    await change(MACHINE, FILLER, { Name: "Typed here" });
    const there = { Name: "Typed there", ZAVAZ__Serial_Lot_Number__c: "88" };
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...there });
    await device.sync({ type: "incremental" });
    // The number was 88 there already, but nobody had typed it here, so it wasn't disputed. It is
    // now, and no sync has noticed it yet.
    await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" });
    // This is the list as the technician sees it, and it has the name as the only disputed field.
    // The decision that he makes with it can't cover the number.
    const [shown] = await ask(GetSyncConflicts, undefined);
    const decide = () => ask(UpdateSyncConflicts, { records: [{ ...shown!, Action: "SERVER_OVERRIDE" }] });
    const { findAllowed } = Http.prototype; // reads the org's version, which the question is then about
    const reading = vi.spyOn(Http.prototype, "findAllowed").mockImplementationOnce(async function (this: Http, query) {
      // During the sync the stored question is still the old one, so the decision is accepted. It
      // is then overtaken by the org's version, which is read right after it.
      if (when.startsWith("during")) expect(await decide()).toBe(true);
      return findAllowed.call(this, query) as Promise<never[]>;
    });
    await device.sync({ type: "incremental" });
    reading.mockRestore();
    // By now the question has the number in it as well and is no longer the one on the screen, so
    // the decision is turned down.
    if (when.startsWith("after")) expect(await decide()).toBe(false);
    await device.sync({ type: "incremental" });
    // In both cases the question is open again and shows both fields, and the device still has
    // both of the technician's texts.
    expect(await ask(GetSyncConflicts, undefined)).toMatchObject([{ Action: "", disputed: there }]);
    expect(device.read(`SELECT * FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toMatchObject([
      { Name: "Typed here", ZAVAZ__Serial_Lot_Number__c: "77" },
    ]);
  },
);

it("sends what waited for a missing name once the technician takes the org's name", async () => {
  const hall = "a0S000000000002EAA";
  await change(PLACE, hall, { Name: "Typed here", ZAVAZ__City__c: "Oslo" });
  await (await Office.open(org)).change(PLACE, { Id: hall, Name: "Typed there" });
  await device.sync({ type: "incremental" });
  // The place now lacks its name, so the city can't be sent either, and the change of the machine
  // in that place has to wait with it.
  await change(PLACE, hall, { Name: "" });
  await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" }); // it is in that place
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  // Taking the org's name does two things: it settles the question, and it completes the place.
  // Both the city and the machine's number must then go out in the same run.
  await device.sync({ type: "incremental" });
  expect(await atOrg(PLACE, `Id = '${hall}'`, "Name, ZAVAZ__City__c")).toMatchObject([
    { Name: "Typed there", ZAVAZ__City__c: "Oslo" },
  ]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, "ZAVAZ__Serial_Lot_Number__c")).toMatchObject([
    { ZAVAZ__Serial_Lot_Number__c: "77" },
  ]);
  expect([...waiting(), ...device.read("SELECT * FROM ClientSyncLogTransient")]).toEqual([]);
});

it("sends what waited for a missing name once Ferrodesk has written one into the record", async () => {
  await change(MACHINE, FILLER, { Name: "", ZAVAZ__Serial_Lot_Number__c: "77" });
  // Writes straight into the table, without an entry in the log. The sync has to look at the
  // record as it is now, and not rely on its having been incomplete when it was logged.
  device.run(`UPDATE ${MACHINE} SET Name = 'Filler' WHERE Id = '${FILLER}'`);
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, "Name, ZAVAZ__Serial_Lot_Number__c")).toMatchObject([
    { Name: "Filler", ZAVAZ__Serial_Lot_Number__c: "77" },
  ]);
});

it("brings all that a record refers to when the technician prefers the org's version", async () => {
  const hall = "a0S000000000002EAA";
  await change(PLACE, hall, { Name: "Typed here" });
  const { body: yard } = await office.post<{ id: string }>(`/services/data/v60.0/sobjects/${PLACE}`, { Name: "Yard" });
  await (await Office.open(org)).change(PLACE, { Id: hall, Name: "Typed there", ZAVAZ__Parent__c: yard.id });
  passSeconds(2);
  await device.sync({ type: "incremental" });
  // The sync before has brought the yard, since the org's version of the hall refers to it. On the
  // device the hall still has its old parent.
  device.run(`DELETE FROM ${PLACE} WHERE Name = 'Yard'`); // as a purge does, since no record on the device refers to it
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  await device.sync({ type: "incremental" });
  // The join gives no row if the hall points to a place that isn't on the device. So the yard has
  // to be fetched again together with the org's version.
  const above = `SELECT above.Name FROM ${PLACE} AS part JOIN ${PLACE} AS above ON above.Id = part.ZAVAZ__Parent__c`;
  expect(device.read(`${above} WHERE part.Id = '${hall}'`)).toEqual([{ Name: "Yard" }]);
});

it.each([
  ["the place of the machine", FILLER, FILLER, "a0S000000000004EAA"],
  ["the wear of the machine", FILLER, "a0I000000000004EAA", "a0S000000000001EAA"],
  ["the wear of a part", "a0I000000000002EAA", "a0I000000000004EAA", "a0S000000000001EAA"],
  ["the place, and the power goes right then,", FILLER, FILLER, "a0S000000000004EAA"],
  ["the place, and the power goes right then, before an update", FILLER, FILLER, "a0S000000000004EAA"],
])("keeps a moved machine and its parts together when %s is given up", async (what, Id, top, site) => {
  await device.sync({ type: "ib", IBs: ["a0I000000000004EAA"] });
  const record = { Id: FILLER, Parent: "a0I000000000004EAA", Site: "a0S000000000001EAA" };
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record });
  // If the place is disputed, giving it up also gives up the move: `FILLER` stays the topmost
  // machine, and its parts go where the org has it. If only the wear is disputed, the move
  // remains, and the parts belong to the other machine.
  await disagreeAbout(Id, what.includes("place") ? { ZAVAZ__Site__c: site } : undefined);
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  if (what.includes("power")) {
    // Fails as soon as there is something to write, and lets empty lists pass. The decision has
    // then been read, but the parts haven't been moved, so this has to be made up for in a later
    // sync.
    const cut = vi.spyOn(SyncData, "writeRecords").mockImplementation(async ({ length }) => {
      if (length > 0) throw new Error("The power is gone");
    });
    await device.sync({ type: "incremental" });
    cut.mockRestore();
  }
  if (what.includes("update")) {
    // Turns the single stored move into a list with one entry, under one key for all moves.
    // Together with the deletion below, which removes the notes about moved machines, this leaves
    // the next sync that list alone to go by.
    const asOneList = "Key = 'GivenUpMoves', Value = json_array(json(Value))";
    device.run(`UPDATE ClientCache SET ${asOneList} WHERE Key LIKE 'GivenUpMove%'`);
    device.run("DELETE FROM ClientCache WHERE Key LIKE 'MovedMachine%'");
  }
  await device.sync({ type: "incremental" });
  // Leaves `FILLER` itself out and looks at its parts. Both must have the same topmost machine and
  // the same place, whichever way the question went.
  const together = `ZAVAZ__Top_Level__c = '${top}' AND ZAVAZ__Site__c = '${site}' AND Id != '${FILLER}'`;
  expect(await atOrg(MACHINE, together)).toMatchObject([{ Name: "Dosing Pump No. 2001" }, { Name: "Seal Kit" }]);
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it.each([
  { moved: FILLER, into: "a0I000000000004EAA", other: "a0I000000000002EAA", elsewhere: null },
  { moved: FILLER, into: "a0I000000000004EAA", other: "a0I000000000002EAA", elsewhere: "a0I000000000006EAA" },
  { moved: "a0I000000000002EAA", into: "", other: FILLER, elsewhere: "a0I000000000006EAA" },
])("asks nothing if the technician moves $moved into '$into', and others $other", async (move) => {
  const [line, fan] = ["a0I000000000004EAA", "a0I000000000006EAA"];
  await device.sync({ type: "ib", IBs: [line, fan] });
  const record = { Id: move.moved, Parent: move.into, Site: "a0S000000000001EAA" };
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record });
  const yard = "a0S000000000004EAA";
  // The place is changed along with the links. A null `elsewhere` means that the others have taken
  // the machine out, and it stands alone.
  const there = { ZAVAZ__Parent__c: move.elsewhere, ZAVAZ__Top_Level__c: move.elsewhere, ZAVAZ__Site__c: yard };
  const dispatcher = await Office.open(org);
  await dispatcher.change(MACHINE, { Id: move.other, ...there });
  // The parts follow as the office's application would move them. If the pump is taken out and
  // stands alone, the seal kit's topmost machine becomes the pump; if it goes into the fan, it
  // becomes the fan.
  const part = { ZAVAZ__Top_Level__c: move.elsewhere ?? move.other, ZAVAZ__Site__c: yard };
  const parts = ["a0I000000000002EAA", "a0I000000000003EAA"].filter((Id) => Id !== move.other);
  for (const Id of parts) await dispatcher.change(MACHINE, { Id, ...part });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toEqual([]);
  await device.sync({ type: "incremental" });
  expect(waiting()).toEqual([]);
  const links = "ZAVAZ__Parent__c, ZAVAZ__Top_Level__c";
  // An empty parent on the device is null in the org. The technician's move must hold for the
  // machine that he moved, and the others' for the one that they moved, although each also
  // concerns the parts of the other.
  const own = { ZAVAZ__Parent__c: move.into || null, ZAVAZ__Top_Level__c: move.into || null };
  expect(await atOrg(MACHINE, `Id = '${move.moved}'`, links)).toMatchObject([own]);
  expect(await atOrg(MACHINE, `Id = '${move.other}'`, `${links}, ZAVAZ__Site__c`)).toMatchObject([there]);
});

it.each([
  { what: "left there", Site: "a0S000000000002EAA" },
  { what: "put elsewhere", Site: "a0S000000000004EAA" },
])("brings no part along that others have taken out of a machine, and $what", async ({ Site }) => {
  const [pump, seal] = ["a0I000000000002EAA", "a0I000000000003EAA"];
  // `FILLER` has been in the place ending in 002EAA and goes to the one ending in 001EAA, and on
  // the device its parts go with it.
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent: "", Site: "a0S000000000001EAA" } });
  const dispatcher = await Office.open(org);
  // In the case "left there" the pump keeps the very place it had. Only its links then tell that
  // it isn't a part of the moved machine any more, and that it must not follow.
  await dispatcher.change(MACHINE, {
    Id: pump,
    ZAVAZ__Parent__c: null,
    ZAVAZ__Top_Level__c: null,
    ZAVAZ__Site__c: Site,
  });
  await dispatcher.change(MACHINE, { Id: seal, ZAVAZ__Top_Level__c: pump, ZAVAZ__Site__c: Site });
  // The second run shows that the parts aren't brought along later either.
  for (let times = 0; times < 2; times++) {
    await device.sync({ type: "incremental" });
    expect(conflicts()).toEqual([]);
  }
  expect(await atOrg(MACHINE, `Id IN ('${FILLER}', '${pump}', '${seal}')`, "Name, ZAVAZ__Site__c")).toMatchObject([
    { Name: "Dosing Pump No. 2001", ZAVAZ__Site__c: Site },
    { Name: "FM-20 No. 1001", ZAVAZ__Site__c: "a0S000000000001EAA" },
    { Name: "Seal Kit", ZAVAZ__Site__c: Site },
  ]);
});

it.each([FILLER, "a0I000000000002EAA"])("asks about the topmost machine of %s that both have typed", async (Id) => {
  // Written like any other field, not as a move. Two different machines typed into the same field
  // can't both be right, so here the technician has to be asked, unlike with the moves above.
  await change(MACHINE, Id, { ZAVAZ__Top_Level__c: "a0I000000000004EAA" });
  await (await Office.open(org)).change(MACHINE, { Id, ZAVAZ__Top_Level__c: "a0I000000000006EAA" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id, Type: "conflict" }]);
});

it("leaves a part where it was when the technician has moved it away from there and back", async () => {
  const [seal, yard] = ["a0I000000000003EAA", "a0S000000000004EAA"];
  await (await Office.open(org)).change(MACHINE, { Id: seal, ZAVAZ__Site__c: yard });
  await device.sync({ type: "incremental" });
  // First away to the other place, and then back to the yard, so in the end nothing has changed.
  // The part must not be sent to the place of its machine, which isn't the yard.
  for (const site of ["a0S000000000001EAA", yard]) await change(MACHINE, seal, { ZAVAZ__Site__c: site });
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${seal}'`, "ZAVAZ__Site__c")).toMatchObject([{ ZAVAZ__Site__c: yard }]);
});

it("brings along what others build into a machine while the technician takes it out again during a sync", async () => {
  const [seal, line, Site] = ["a0I000000000003EAA", "a0I000000000004EAA", "a0S000000000001EAA"];
  await device.sync({ type: "ib", IBs: [line] });
  const move = (Parent: string) =>
    ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent, Site } });
  await move(line);
  let isOut = false;
  const asking = beforeAnswers(async () => {
    // The function is called after every request of the sync, but all this is to happen once. The
    // flag is set before anything is awaited, so that a further call in the meantime does nothing.
    if (isOut) return;
    isOut = true;
    // To the org, `FILLER` is still in the line at this moment, so the others enter the line as
    // the seal's topmost machine. Right afterwards the technician takes `FILLER` out.
    await (await Office.open(org)).change(MACHINE, { Id: seal, ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: line });
    await move("");
  });
  await device.sync({ type: "incremental" });
  asking.mockRestore();
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  // The seal must end up with `FILLER` on top. If it kept the line, it would belong to a machine
  // in which `FILLER` no longer is.
  expect(await atOrg(MACHINE, `Id = '${seal}'`, "ZAVAZ__Top_Level__c")).toMatchObject([
    { ZAVAZ__Top_Level__c: FILLER },
  ]);
});

it("leaves a part in the place that others have chosen for it when its machine's move is given up", async () => {
  const [seal, yard] = ["a0I000000000003EAA", "a0S000000000004EAA"];
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent: "", Site: "a0S000000000001EAA" } });
  await disagreeAbout(FILLER, { ZAVAZ__Site__c: "a0S000000000003EAA" });
  await device.sync({ type: "incremental" });
  // Otherwise the parts go back with their machine, to the place ending in 003EAA. But others have
  // put this one into the yard since, and their choice is the newer one.
  await (await Office.open(org)).change(MACHINE, { Id: seal, ZAVAZ__Site__c: yard });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  passSeconds();
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${seal}'`, "ZAVAZ__Site__c")).toMatchObject([{ ZAVAZ__Site__c: yard }]);
});

it.each([
  ["machines", "", [true, true, false]],
  ["machines", "a0I000000000004EAA", [true, true, false]],
  ["parts", "a0I000000000004EAA", [true, false, false]],
])("lets moves of %s into %o rest that the org refuses, also of new parts", async (what, Parent, rounds) => {
  await device.sync({ type: "ib", IBs: ["a0I000000000004EAA"] });
  const places = ["ZAVAZ__Site__c", "ZAVAZ__Top_Level__c"];
  org.ownCode.push(({ object, record, before }) => {
    // In the case "machines" none may be moved; in the case "parts" `FILLER` may, and the others
    // may not.
    const isFixed = object === MACHINE && (what === "machines" || record["Id"] !== FILLER);
    // A new record has no `before` and is let in wherever it is put. Null and an empty text count
    // as the same, so that filling one in for the other isn't taken for a move.
    const isMoved = isFixed && before && places.some((name) => (record[name] || "") !== (before[name] || ""));
    if (isMoved) throw new Refusal(400, "Machines stay where they are");
  });
  const Site = "a0S000000000001EAA";
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent, Site } });
  // The new part is entered as it looks after the move: its topmost machine is the line if there
  // is one, and otherwise `FILLER` itself.
  const links = { ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: Parent || FILLER, ZAVAZ__Site__c: Site };
  await make(MACHINE, "a0I_local_1_1", { Name: "New Pump", ...links });
  // For "machines" the refusal comes back once more after the first decision and is gone in the
  // third round; for "parts" one decision is enough. In every round, something waits exactly when
  // there is a question about it, so that nothing hangs unseen.
  for (const isRefused of rounds) {
    await device.sync({ type: "incremental" });
    expect([waiting().length > 0, conflicts().length > 0]).toEqual([isRefused, isRefused]);
    device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  }
});

it.each([
  ["the sale of the machine", FILLER, "001000000000003AAA"],
  ["the wear of a part", "a0I000000000002EAA", "001000000000002AAA"],
])("leaves a machine and its parts with one customer when %s is given up", async (what, Id, owner) => {
  const record = { Id: FILLER, ZAVAZ__Company__c: "001000000000002AAA" };
  const meta = [{ name: "ZAVAZ__Company__c", readOnly: false }];
  // Goes through the operation for saving, not through `change`, because the customer of a machine
  // is to be passed on to its parts as well.
  await ask(SaveRecord, { objectName: MACHINE, meta, record, dataValidationRules: [], requiredFields: {} });
  await disagreeAbout(Id, what.includes("sale") ? { ZAVAZ__Company__c: owner } : undefined);
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  await device.sync({ type: "incremental" });
  const family = `(Id = '${FILLER}' OR ZAVAZ__Top_Level__c = '${FILLER}')`;
  // Three are the machine and its two parts. If the sale is given up, all have the org's customer;
  // if only the wear of a part is, all have the one to whom the technician sold the machine.
  expect(await atOrg(MACHINE, `${family} AND ZAVAZ__Company__c = '${owner}'`)).toHaveLength(3);
});

it("leaves a part the customer that was chosen for it when the sale of its machine to the same one is given up", async () => {
  const [pump, sold, there] = ["a0I000000000002EAA", "001000000000002AAA", "001000000000003AAA"];
  const meta = [{ name: "ZAVAZ__Company__c", readOnly: false }];
  // The pump first gets the new customer along with its machine, then another one, and then the
  // new one again, this time by the technician's own choice. The value is the same as after the
  // first step, but it no longer depends on the sale.
  for (const [Id, owner] of [[FILLER, sold] as const, [pump, there] as const, [pump, sold] as const]) {
    const record = { Id, ZAVAZ__Company__c: owner };
    await ask(SaveRecord, { objectName: MACHINE, meta, record, dataValidationRules: [], requiredFields: {} });
  }
  await disagreeAbout(FILLER, { ZAVAZ__Company__c: there });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  const owners = await atOrg(MACHINE, `Id IN ('${FILLER}', '${pump}')`, "Id, ZAVAZ__Company__c");
  // The machine goes back to the org's customer, and the pump doesn't follow it. It comes first
  // because of its name.
  expect(owners).toMatchObject([
    { Id: pump, ZAVAZ__Company__c: sold },
    { Id: FILLER, ZAVAZ__Company__c: there },
  ]);
  // What was noted about the sale must be gone once everything is settled, or it could act on a
  // later one.
  expect(device.read("SELECT * FROM ClientCache WHERE Key LIKE 'SOLD%'")).toEqual([]);
});

it.each([{ ZAVAZ__Company__c: "001000000000003AAA" }, { ZAVAZ__Site__c: "a0S000000000003EAA" }])(
  "asks about customer and place together, and gives up both, where others have changed only %o",
  async (there) => {
    const own = { ZAVAZ__Company__c: "001000000000002AAA", ZAVAZ__Site__c: "a0S000000000004EAA" };
    const meta = Object.keys(own).map((name) => ({ name, readOnly: false }));
    const record = { Id: FILLER, ...own };
    // The org's state before anybody changes it, needed below to say what the field that the
    // others left alone must be.
    const [before] = await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(own).join());
    await ask(SaveRecord, { objectName: MACHINE, meta, record, dataValidationRules: [], requiredFields: {} });
    await disagreeAbout(FILLER, there);
    await device.sync({ type: "incremental" });
    // What the org has now: the former values, with the others' one on top. Both fields must be
    // listed as disputed, although only one differs from before, since a customer of one side and
    // a place of the other wouldn't belong together.
    const { attributes: _, ...orgs } = { ...before, ...there } as Record<string, unknown>;
    expect(await ask(GetSyncConflicts, undefined)).toMatchObject([{ disputed: orgs }]);
    device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
    await device.sync({ type: "incremental" });
    const family = `Id = '${FILLER}' OR ZAVAZ__Top_Level__c = '${FILLER}'`;
    // The machine and its two parts, all with the org's customer and place.
    expect(await atOrg(MACHINE, family, Object.keys(own).join())).toMatchObject([orgs, orgs, orgs]);
    expect([waiting(), conflicts()]).toEqual([[], []]);
  },
);

it.each([
  "about which the technician has something to decide",
  "that comes when the signal has gone after the machine was sent",
  "that comes before the technician moves the machine as a sync begins",
  "that comes as the sync ends",
])("brings after a moved machine a part %s", async (which) => {
  const [line, pump] = ["a0I000000000004EAA", "a0I000000000006EAA"];
  await device.sync({ type: "ib", IBs: [line, pump] });
  const record = { Id: FILLER, Parent: line, Site: "a0S000000000001EAA" };
  const move = () => ask(UpdateIBHierarchy, { objectName: MACHINE, record });
  const links = { ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER };
  const putIn = async () => (await Office.open(org)).change(MACHINE, { Id: pump, ...links });
  // The part gets a question of its own about its wear, which must not keep it from following the
  // machine in the end.
  if (which.includes("decide")) await disagreeAbout(pump);
  if (!which.includes("ends")) await putIn();
  if (!which.includes("begins")) await move();
  // The connection goes shortly after an answer has arrived, so the machine has been sent, but its
  // new part hasn't been dealt with.
  if (which.includes("signal")) beforeAnswers(() => setTimeout(() => (device.isConnected = false), 10));
  if (which.includes("ends")) {
    const { getServerUser } = SyncRun.prototype; // called once everything has been downloaded
    vi.spyOn(SyncRun.prototype, "getServerUser").mockImplementationOnce(async function (this: SyncRun) {
      // The part is put in after the download, so this sync can't have seen it. A later one has to
      // notice that it belongs to a machine that was moved.
      await putIn();
      return getServerUser.call(this);
    });
  }
  // Not awaited yet, so that the move below falls into the beginning of the run.
  const sync = device.sync({ type: "incremental" });
  if (which.includes("begins")) await move();
  expect((await sync).type).toBe(which.includes("signal") ? "canceled" : "complete");
  // Takes away the spies of all cases before the syncs that have to settle things, since these
  // must run undisturbed.
  vi.restoreAllMocks();
  device.isConnected = true;
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  passSeconds();
  // The part has to follow within two runs. The one after them is for clearing up the notes about
  // the move, which are looked for at the end.
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${pump}'`, "ZAVAZ__Top_Level__c")).toMatchObject([{ ZAVAZ__Top_Level__c: line }]);
  await device.sync({ type: "incremental" });
  expect(device.read("SELECT * FROM ClientCache WHERE Key LIKE 'Moved%'")).toEqual([]);
});

it("lets a new part follow the machine that a colleague has put into another one meanwhile", async () => {
  const [whole, yard] = ["a0I000000000004EAA", "a0S000000000004EAA"];
  const links = { ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER, ZAVAZ__Site__c: "a0S000000000002EAA" };
  await make(MACHINE, "a0I_local_1_1", { Name: "New Pump", ...links });
  // The seal is a part of the new pump, and both name `FILLER` as the topmost machine. The later
  // entry for the parent replaces the one from `links`.
  await make(MACHINE, "a0I_local_1_2", { Name: "New Seal", ...links, ZAVAZ__Parent__c: "a0I_local_1_1" });
  const moved = { ZAVAZ__Parent__c: whole, ZAVAZ__Top_Level__c: whole, ZAVAZ__Site__c: yard };
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...moved });
  await device.sync({ type: "incremental" });
  const together = `ZAVAZ__Top_Level__c = '${whole}' AND ZAVAZ__Site__c = '${yard}' AND Name LIKE 'New%'`;
  // To the device, `FILLER` was still a machine on its own when the parts were made. Both must
  // take over its new topmost machine and place, also the seal, which isn't directly in it.
  expect(await atOrg(MACHINE, together)).toMatchObject([{ Name: "New Pump" }, { Name: "New Seal" }]);
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it("leaves new parts to the office when the technician may not change what the org has", async () => {
  vi.spyOn(Rights.prototype, "mayChange").mockReturnValue(false);
  // Lets the device learn that it may not change records, before it makes a new one.
  await device.sync({ type: "config" });
  await make(MACHINE, "a0I_local_1_1", { Name: "New Pump", ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER });
  // The right is withdrawn for whoever asks, so it has to be given back for a moment, or the
  // office couldn't move the machine either.
  vi.restoreAllMocks();
  const whole = "a0I000000000004EAA";
  const moved = { ZAVAZ__Parent__c: whole, ZAVAZ__Top_Level__c: whole };
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...moved });
  vi.spyOn(Rights.prototype, "mayChange").mockReturnValue(false);
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  vi.restoreAllMocks();
  // Correcting the links of the new part would be a change, which isn't allowed. The device must
  // neither keep trying nor ask the technician about something that he can't do.
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it("leaves the parts of a machine where the office has them when it only gets another name", async () => {
  const lent = { ZAVAZ__Top_Level__c: "a0I000000000004EAA", ZAVAZ__Site__c: "a0S000000000004EAA" };
  // The pump's topmost machine and place differ from those of `FILLER`, in which it still is. A
  // device that put every part right while sending its machine would undo this.
  await (await Office.open(org)).change(MACHINE, { Id: "a0I000000000002EAA", ...lent });
  await change(MACHINE, FILLER, { Name: "Filler 2" });
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, "Id = 'a0I000000000002EAA'", Object.keys(lent).join())).toMatchObject([lent]);
});

it("removes a record that the technician gives up, and the org has no more", async () => {
  const gone = "a0I000000000999EAA"; // deleted so long ago that the org no longer lists it
  // Changes the id in the table behind the log's back, so that the device has a record that the
  // org neither finds nor reports as deleted.
  device.run(`UPDATE ${MACHINE} SET Id = '${gone}' WHERE Name = 'Seal Kit'`);
  await change(MACHINE, gone, { Name: "Typed here" });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  // There is no version of the org to take over. Giving up the edit therefore has to remove the
  // record, since otherwise the question would come back with every sync.
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting(), ...device.read(`SELECT Id FROM ${MACHINE} WHERE Id = '${gone}'`)]).toEqual([]);
});

it("sends what hangs on a new record that the technician has given up", async () => {
  const [place, machine, part, screw] = ["a0S_local_7_1", "a0I_local_7_2", "a0I_local_7_3", "a0I_local_7_4"] as const;
  // The place and the pump are both refused because of a customer that doesn't exist. Everything
  // made below depends on one of them: the part and the screw on the pump, and `FILLER` on the
  // place.
  await make(PLACE, place, { Name: "Hall 6", ZAVAZ__Account__c: "nobody", ZAVAZ__Parent__c: "a0S000000000001EAA" });
  await make(MACHINE, machine, { Name: "Pump", ZAVAZ__Company__c: "nobody" });
  await make(MACHINE, part, { Name: "Part", ZAVAZ__Parent__c: machine, ZAVAZ__Top_Level__c: machine });
  await make(MACHINE, screw, { Name: "Screw", ZAVAZ__Parent__c: part, ZAVAZ__Top_Level__c: machine });
  await change(MACHINE, FILLER, { ZAVAZ__Site__c: place });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_DELETE'");
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const fields = "Name, ZAVAZ__Site__r.Name, ZAVAZ__Top_Level__r.Name";
  // `FILLER` goes to the parent of the place that was given up. The part loses its machine and
  // becomes the topmost one itself, so the screw, which was entered with the pump on top, now has
  // the part there.
  expect(await atOrg(MACHINE, `Id = '${FILLER}' OR Name IN ('Part', 'Screw')`, fields)).toMatchObject([
    { ZAVAZ__Site__r: { Name: "Northfield Plant" } },
    { Name: "Part", ZAVAZ__Top_Level__r: null },
    { Name: "Screw", ZAVAZ__Top_Level__r: { Name: "Part" } },
  ]);
});

it("leaves a machine where the org has it when the new place to which it was moved is given up", async () => {
  const where = () => atOrg(MACHINE, `Id = '${FILLER}'`, "ZAVAZ__Site__c");
  const before = await where();
  // Unlike in the test before, this place has no parent that could take in the machine. The
  // machine then stays where the org has it.
  await make(PLACE, "a0S_local_7_5", { Name: "Hall 7", ZAVAZ__Account__c: "nobody" });
  await change(MACHINE, FILLER, { ZAVAZ__Site__c: "a0S_local_7_5" });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_DELETE'");
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await where()).toEqual(before);
});

it("gives up a refused place also when its last sending had no answer", async () => {
  await make(PLACE, "a0S_local_8_1", { Name: "Hall 8", ZAVAZ__Account__c: "nobody" });
  await device.sync({ type: "incremental" });
  // After the plain refusal there is now also a sending whose outcome is unknown. The org can't
  // have saved the place, as its customer still doesn't exist, and the sync must find that out
  // instead of waiting for an answer for ever.
  org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  org.switches.mishaps.length = 0;
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_DELETE'");
  expect((await device.sync({ type: "incremental" })).type).toBe("complete");
  expect([...conflicts(), ...waiting()]).toEqual([]);
});

it.each(["as it was made", "as it came down"])(
  "brings what was typed into a place that the org has taken, and then refused, last of all %s",
  async (last) => {
    const local = "a0S_local_8_2";
    org.ownCode.push(({ object, record, before }) => {
      if (object === PLACE) record["Name"] = "Hall 09"; // so that the device doesn't recognise it
      // Alters the postal code when the place is created, but not in later changes. This shows
      // below whether the device sends its own old text over the org's.
      if (object === PLACE && !before) record["ZAVAZ__Zip__c"] = "D-24103";
    });
    const made = { Name: "Hall 9", ZAVAZ__Zip__c: "24103", ZAVAZ__City__c: "Typed first" };
    await make(PLACE, local, { ...made, ZAVAZ__Parent__c: "a0S000000000001EAA" });
    await change(PLACE, local, { ZAVAZ__City__c: "Sent" });
    // The first sending is saved, but its answer gets lost; the next ones are refused. So the
    // device sees a refusal for a place that the org already has.
    org.switches.mishaps.push(
      { kind: "answer lost", on: "insertRecords", times: 1 },
      { kind: "trigger fails", on: "insertRecords", times: 2 },
    );
    await device.sync({ type: "incremental" });
    expect(conflicts()).toMatchObject([{ Id: local }]);
    const [taken] = await atOrg(PLACE, "Name = 'Hall 09'", "Id");
    // The device now has two copies of one place: its own under the local id, and the downloaded
    // one under the org's.
    const Id = String(taken!["Id"]); // it has also been downloaded
    // The city returns to the text typed first, but "Sent" is what went to the org, so this is a
    // real change. The postal code ends as it was sent, so there is nothing to tell the org about
    // it.
    await change(PLACE, local, { ZAVAZ__City__c: "Typed first", ZAVAZ__Zip__c: "24104" });
    await change(PLACE, local, { ZAVAZ__Zip__c: "24103" }); // changed back
    // The street is typed into both copies, in either order. When they are joined, the text typed
    // last must win, no matter in which copy.
    const copies = last.includes("made") ? [Id, local] : [local, Id];
    for (const copy of copies) await change(PLACE, copy, { ZAVAZ__Street__c: `Typed into ${copy}` });
    await device.sync({ type: "incremental" });
    // The city comes from the technician, the postal code from the org, and the street from the
    // copy that was edited last.
    const typed = {
      ZAVAZ__City__c: "Typed first",
      ZAVAZ__Street__c: `Typed into ${copies[1]}`,
      ZAVAZ__Zip__c: "D-24103",
    };
    expect(await atOrg(PLACE, "Name = 'Hall 09'", Object.keys(typed).join())).toMatchObject([typed]);
    expect(device.read(`SELECT * FROM ${PLACE} WHERE Name = 'Hall 09'`)).toMatchObject([{ Id, ...typed }]);
    expect([...conflicts(), ...waiting()]).toEqual([]);
  },
);

it.each([
  ["trigger fails", "APEX_ERROR: A trigger has failed"],
  ["service fails", "A trigger has failed"],
  ["forbidden", "You may not see this"],
] as const)("sends the other changes when the org takes one amiss: %s", async (kind, Message) => {
  // Sorted by name, so the dosing pump comes first and gets "Number 1" below, the seal kit "Number
  // 2", and `FILLER` "Number 0".
  const parts = (await atOrg(MACHINE, "Name IN ('Dosing Pump No. 2001', 'Seal Kit')", "Id")).map(({ Id }) =>
    String(Id),
  );
  for (const [at, Id] of [FILLER, ...parts].entries()) await change(MACHINE, Id, { Name: `Number ${at}` });
  // Strikes the one in the middle, and lasts. The changes before and after it must arrive all the
  // same, and the message must be attached to the right record.
  org.switches.mishaps.push({ kind, on: "Number 1" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: parts[0], Message }]);
  expect(await atOrg(MACHINE, "Name LIKE 'Number%'")).toMatchObject([{ Name: "Number 0" }, { Name: "Number 2" }]);
});

it("says why new records have to wait", async () => {
  org.switches.forgetsLocalIds = true;
  await make(PLACE, "a0S_local_5_2", { Name: "Hall 5" });
  org.switches.mishaps.push({ kind: "busy", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  // Without such a message the technician would only see that his place is still waiting.
  expect(device.heard).toContainEqual({ type: "error", msg: expect.stringContaining("busy") });
});

it("ends, and keeps a new machine, when the org never says anything of it", async () => {
  await make(MACHINE, "a0I_local_5_1", { Name: "Pump" });
  // Answers each offer with nothing at all, which is neither a success nor a refusal. The sync
  // must not go on asking for ever, and must not take silence for consent.
  const offering = vi.spyOn(SyncRun.prototype, "offer").mockResolvedValue({ answer: null });
  // Takes the spy away also when one of the expectations fails.
  onTestFinished(() => offering.mockRestore());
  expect((await device.sync({ type: "incremental" })).type).toBe("canceled");
  expect(waiting()).toMatchObject([{ Id: "a0I_local_5_1" }]);
});

it("sends a change again of which the org has said nothing, and keeps what is decided meanwhile", async () => {
  await make(MACHINE, "a0I_local_5_1", { Name: "Pump", ZAVAZ__Company__c: "nobody" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  org.switches.mishaps.push({ kind: "nothing to say", on: "updateRecords", times: 1 });
  expect((await device.sync({ type: "incremental" })).type).toBe("complete");
  // The first answer finds 1 and makes the decision; the later ones find 0 or less and do nothing.
  // So the decision falls into the middle of the sync.
  let decisions = 1;
  const asking = beforeAnswers(() => {
    if (decisions-- > 0) device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_DELETE'");
  });
  await device.sync({ type: "incremental" });
  asking.mockRestore();
  // The change that was passed over in silence has been kept and sent again.
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed here" }]);
  // The decision came too late for this run and must still be there for the next one. It would be
  // lost if the sync wrote its list of questions anew from what it knew at the start.
  expect(conflicts()).toMatchObject([{ Id: "a0I_local_5_1", Action: "CLIENT_DELETE" }]);
});

it("sees no conflict with a change that the org has taken without an answer", async () => {
  passSeconds(2);
  org.ownCode.push(({ record }) => {
    record["Name"] = String(record["Name"]).trim(); // many orgs trim texts
  });
  // The org stores the text without the blank. What the device then reads there isn't quite what
  // it sent, but must still be recognised as its own.
  await change(MACHINE, FILLER, { Name: "Typed here " });
  org.switches.mishaps.push({ kind: "answer lost", on: "updateRecords", times: 1 });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed here" }]);
});

it.each([FILLER, "a0I_local_1_1"])(
  "sees no conflict with what was typed into %s before the answer came, and again after a refusal",
  async (Id) => {
    passSeconds(2);
    const emptied = "ZAVAZ__Product_Name__c";
    if (Id !== FILLER) await make(MACHINE, Id, { Name: "New pump", [emptied]: "Filler" });
    await change(MACHINE, Id, { Name: "Typed", [emptied]: "" });
    let times = 0;
    // With each answer the texts have already moved on: the org confirms "Typed" while the device
    // has "Typed on 1". The org's text is then the technician's own earlier one, not somebody
    // else's.
    const asking = beforeAnswers(() => change(MACHINE, Id, { Name: `Typed on ${++times}`, [emptied]: `${times}` }));
    await device.sync({ type: "incremental" });
    asking.mockRestore();
    // Strikes whichever of the counted texts is sent, and does so twice. After the refusal the
    // device must still know which values the org may have from it.
    org.switches.mishaps.push({ kind: "trigger fails", on: "Typed on", times: 2 });
    await device.sync({ type: "incremental" });
    await change(MACHINE, Id, { Name: "Typed on and on" });
    await device.sync({ type: "incremental" });
    expect([...conflicts(), ...waiting()]).toEqual([]);
    expect(await atOrg(MACHINE, "Name LIKE 'Typed%'")).toMatchObject([{ Name: "Typed on and on" }]);
  },
);

it.each([
  ["asks if others empty a field again", FILLER, "ZAVAZ__Product_Name__c", null],
  ["asks if others empty a field again", "a0I_local_1_1", "ZAVAZ__Product_Name__c", null],
  ["asks if others put back an earlier text", FILLER, "ZAVAZ__Product_Name__c", "Typed"],
  ["leaves another field to others", FILLER, "ZAVAZ__Serial_Lot_Number__c", "Typed there"],
  ["leaves another field to others", "a0I_local_1_1", "ZAVAZ__Serial_Lot_Number__c", "Typed there"],
])("%s of %s after the technician has typed on during each sync", async (what, local, field, there) => {
  if (local !== FILLER) await make(MACHINE, local, { Name: "New pump" });
  await change(MACHINE, local, { ZAVAZ__Product_Name__c: "Typed", ZAVAZ__Serial_Lot_Number__c: "77" });
  let times = 0;
  const asking = beforeAnswers(() => change(MACHINE, local, { ZAVAZ__Product_Name__c: `Typed on ${++times}` }));
  // An existing machine goes through two ordinary syncs, a new one through a single run that sends
  // new records alone. Both ways must keep track of what the org has got.
  const type = local === FILLER ? "incremental" : "insert_local_records";
  const { state } = await device.sync({ type, recordIds: [local] });
  if (local === FILLER) await device.sync({ type });
  asking.mockRestore();
  // A new machine has an id from the org by now, and an existing one isn't in the map and keeps
  // its own.
  const Id = state!.insertRecordsMap[0]?.remoteId ?? local;
  await (await Office.open(org)).change(MACHINE, { Id, [field]: there });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject(what.includes("asks") ? [{ Id, Type: "conflict" }] : []);
  // Whether the device asks or not, the others' value is still there. In the third case it is the
  // text that the device sent first; it must not pass for the device's own, since a later one has
  // been sent since.
  expect(await atOrg(MACHINE, `Id = '${Id}'`, field)).toMatchObject([{ [field]: there }]);
});

it.each([
  { what: "emptied, as an earlier version logged it", typed: [""], fields: '["ZAVAZ__Product_Name__c"]' },
  { what: "given back its former text with a blank at the end", typed: ["Before "] },
  { what: "changed and typed back after a decision about another", typed: ["Mine", "Before"], isDecided: true },
])("asks before others' new text is replaced in a field that was $what", async ({ typed, fields, isDecided }) => {
  const [colleague, name] = [await Office.open(org), "ZAVAZ__Product_Name__c"];
  await colleague.change(MACHINE, { Id: FILLER, [name]: "Before" });
  await device.sync({ type: "incremental" });
  // Settles a question about the wear in favour of the technician. That decision must not count as
  // consent to replace another field as well.
  if (isDecided) {
    await disagreeAbout(FILLER);
    await device.sync({ type: "incremental" });
    device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
    passSeconds(2);
  }
  // In the last case this types "Mine" and then the former text again. In the second, the text
  // differs from the former one by a blank, which must not hide that the others have written
  // something new.
  for (const text of typed) await change(MACHINE, FILLER, { [name]: text });
  // Replaces the logged fields by a bare list of names, without the former values. The device then
  // can't tell what the field contained before, and has to ask rather than overwrite "Theirs".
  if (fields) device.run(`UPDATE ClientSyncLog SET Fields = '${fields}'`);
  passSeconds(2);
  await colleague.change(MACHINE, { Id: FILLER, [name]: "Theirs" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict", Action: "" }]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, name)).toMatchObject([{ [name]: "Theirs" }]);
});

it("sees no conflict where the technician had the others' changes before his eyes", async () => {
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, ZAVAZ__Status__c: "Retired" });
  // Brings the others' status to the device before the technician types. His edit thus starts from
  // their version, although the org's record is newer than the one first downloaded.
  await device.sync({ type: "incremental" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, "Name, ZAVAZ__Status__c")).toMatchObject([
    { Name: "Typed here", ZAVAZ__Status__c: "Retired" },
  ]);
});

it.each([
  ["a colleague at the office", "dispatch@demo.example"],
  ["the technician in Ferrodesk", "tech@demo.example"],
])("asks about what others have changed meanwhile only where both differ: %s", async (_, username) => {
  // In the second case the others sign in as the technician himself. So the user who made the last
  // change can't serve to tell whether there is a conflict; the values have to be compared.
  const other = await Office.open(org, username);
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  const Id = String(part!["Id"]);
  await change(MACHINE, FILLER, { Name: "Typed here", ZAVAZ__Serial_Lot_Number__c: "77" });
  await change(MACHINE, Id, { Name: "Typed here, too" });
  // The status is changed there alone, and the number is 77 on both sides. Neither is disputed, so
  // the name typed here can be sent without a question.
  await other.change(MACHINE, { Id: FILLER, ZAVAZ__Status__c: "Retired", ZAVAZ__Serial_Lot_Number__c: "77" });
  await other.change(MACHINE, { Id, Name: "Typed there" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id, Type: "conflict" }]);
  const both = { Name: "Typed here", ZAVAZ__Status__c: "Retired" };
  expect(await atOrg(MACHINE, "Name LIKE 'Typed%'", "Name, ZAVAZ__Status__c")).toMatchObject([
    both,
    { Name: "Typed there" },
  ]);
  // The device has the merged record as well: its own name, and the others' status.
  expect(device.read(`SELECT * FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toMatchObject([both]);
});

it.each([
  ["the same field", { Name: "Typed there" }, true],
  ["another one", { ZAVAZ__Status__c: "Retired" }, false],
])("misses nothing that others type into %s right before a change is sent", async (_, values, isAsked) => {
  await change(MACHINE, FILLER, { Name: "Typed here" });
  const { offer } = SyncRun.prototype;
  // By now the sync has compared the versions and found nothing, and the others' change comes
  // after that. The sending itself therefore has to notice that the record has changed.
  vi.spyOn(SyncRun.prototype, "offer").mockImplementationOnce(async function (this: SyncRun, ...question) {
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...values });
    return offer.apply(this, question);
  } as typeof offer);
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject(isAsked ? [{ Id: FILLER, Type: "conflict" }] : []);
  // In the first case the others' name replaces the one typed here, since it must still be in the
  // org. In the second the record must contain both.
  const together = { Name: "Typed here", ...values };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(together).join())).toMatchObject([together]);
});

it("asks no longer about others' changes when they have taken them back", async () => {
  const other = await Office.open(org);
  await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" });
  await other.change(MACHINE, { Id: FILLER, ZAVAZ__Serial_Lot_Number__c: "78" });
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict" }]);
  await change(MACHINE, FILLER, { Name: "Typed later" });
  // The number is again what it was before anybody changed it, so only the technician's 77 is left
  // as a change. The status comes along to show that a newer version alone is no reason to ask.
  await other.change(MACHINE, { Id: FILLER, ZAVAZ__Serial_Lot_Number__c: "1001", ZAVAZ__Status__c: "Retired" });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  // The 77 that had been waiting with the question is sent without a decision.
  const both = { Name: "Typed later", ZAVAZ__Serial_Lot_Number__c: "77", ZAVAZ__Status__c: "Retired" };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(both).join())).toMatchObject([both]);
  expect(device.read(`SELECT * FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toMatchObject([both]);
});

it("leaves a field to others once the technician has typed its former value back, also where he was asked about it", async () => {
  const [{ Name: before }] = device.read<{ Name: string }>(`SELECT Name FROM ${MACHINE} WHERE Id = '${FILLER}'`) as [
    { Name: string },
  ];
  await change(MACHINE, FILLER, { Name: "Typed here" });
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there" });
  passSeconds(2);
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict" }]);
  // The technician's edit now comes to nothing, so there is nothing to send and nothing to argue
  // about. His old name must not go to the org, where the others have written another one.
  await change(MACHINE, FILLER, { Name: before });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const there = await atOrg(MACHINE, `Id = '${FILLER}'`);
  // The first is from the org and the second from the device, which has to take over the others'
  // name.
  expect([...there, ...device.read(`SELECT Name FROM ${MACHINE} WHERE Id = '${FILLER}'`)]).toMatchObject([
    { Name: "Typed there" },
    { Name: "Typed there" },
  ]);
});

it.each([
  { when: "finds that the technician has typed the former value back", question: 1 },
  { when: "then fetches the org's version", question: 2 },
])("keeps what is typed while a sync $when, and asks nothing about it", async ({ question }) => {
  const [pump] = device.read<Record<string, string>>(`SELECT Name FROM ${MACHINE} WHERE Id = '${FILLER}'`);
  await change(MACHINE, FILLER, { Name: "Typed here" });
  // Types the former name back, so that the log has an edit without an effect. The sync will want
  // to drop it.
  await change(MACHINE, FILLER, pump!);
  const { findAllowed } = Http.prototype;
  let questions = 0;
  const asking = vi.spyOn(Http.prototype, "findAllowed").mockImplementation(async function (this: Http, ...asked) {
    // Types into another field during the first or the second reading of the org's version. If the
    // sync then dropped the entry, or replaced the record by what it had read, the 77 would be
    // lost.
    if (++questions === question) await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" });
    return findAllowed.apply(this, asked);
  } as typeof findAllowed);
  await device.sync({ type: "incremental" });
  asking.mockRestore();
  expect(conflicts()).toEqual([]);
  // What came in during the first run may wait until this one.
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const both = { ...pump, ZAVAZ__Serial_Lot_Number__c: "77" };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(both).join())).toMatchObject([both]);
});

it.each([
  "while the next sync looks at it again",
  "and the org's own code stumbles over it then",
  "about what had come right before the request",
  "and others change another field before he syncs",
])("asks only once where the technician prefers his version %s", async (when) => {
  const decide = () => device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
  const disagree = async () => (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  if (when.includes("right before")) {
    const { offer } = SyncRun.prototype;
    // Lets the others' change slip in after the comparison, so that the question comes from the
    // sending and not from the download.
    vi.spyOn(SyncRun.prototype, "offer").mockImplementationOnce(async function (this: SyncRun, ...question) {
      await disagree();
      return offer.apply(this, question);
    } as typeof offer);
  } else await disagree();
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Type: "conflict", Action: "" }]);
  passSeconds(2);
  // The decision is carried out by sending "Typed here", and just that fails twice. The decision
  // must outlast the failure, or the technician would be asked again.
  if (when.includes("stumbles")) org.switches.mishaps.push({ kind: "trigger fails", on: "Typed here", times: 2 });
  if (when.includes("looks")) {
    const { findAllowed } = Http.prototype;
    // The decision is made while the sync is already looking at the question again, and must not
    // be overwritten by the result.
    vi.spyOn(Http.prototype, "findAllowed").mockImplementationOnce(async function (this: Http, ...question) {
      decide();
      return findAllowed.apply(this, question);
    } as typeof findAllowed);
  } else decide();
  if (when.includes("another")) {
    // This makes the org's version newer than the one about which the technician has decided, but
    // not in the disputed field. His decision still holds.
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, ZAVAZ__Status__c: "Retired" });
  }
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed here" }]);
});

it("asks anew about what others type after the technician's decision, also when a first sync comes between", async () => {
  const other = await Office.open(org);
  await change(MACHINE, FILLER, { Name: "Typed here" });
  await other.change(MACHINE, { Id: FILLER, Name: "Typed there" });
  passSeconds(2);
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
  // The decision was about "Typed there", and this text is newer. Carrying the decision out would
  // replace something that the technician has never seen.
  await other.change(MACHINE, { Id: FILLER, Name: "Typed later" });
  passSeconds(2);
  // This sync comes between the decision and its being carried out. It must not make the newer
  // text look as if it had been known when he decided.
  await device.sync({ type: "initial", IBs: [FILLER] });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Type: "conflict", Action: "" }]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed later" }]);
});

it.each([FILLER, "a0I_local_1_1"])(
  "asks before an edit on the open page of %s replaces what a sync has brought there since",
  async (opened) => {
    if (opened !== FILLER) await make(MACHINE, opened, { Name: "New pump" });
    // The record as the page has it from its opening on; it isn't refreshed by the syncs that
    // follow.
    const [asRead] = device.read<StoredRecord>(`SELECT * FROM ${MACHINE} WHERE Id = '${opened}'`);
    const { state } = await device.sync({ type: "incremental" });
    const Id = state!.insertRecordsMap[0]?.remoteId ?? opened;
    await (await Office.open(org)).change(MACHINE, { Id, Name: "Typed there", ZAVAZ__Status__c: "Retired" });
    // The org's latest change is thereby the technician's own. The others' name is older than
    // that, but still newer than the page.
    await change(MACHINE, Id, { ZAVAZ__Wear__c: "12" }); // so that the technician made the last change
    await device.sync({ type: "incremental" });
    // Saves as the open page would: with the new values, and with the record as it was read before
    // the others' change.
    const edit = (values: Record<string, string>) =>
      SyncData.writeRecords([
        { objectName: MACHINE, operation: "update", values: { Id, ...values }, asRead: asRead as Values },
      ]);
    // Nobody else has touched the number since the page was opened, so there is nothing to ask,
    // even though the page is out of date.
    await edit({ ZAVAZ__Serial_Lot_Number__c: "77" });
    expect(conflicts()).toEqual([]);
    // The page still had the old name, while the device already has "Typed there". Compared with
    // the device's current record alone, this would look like a deliberate change of the others'
    // text.
    await edit({ Name: "Typed here" });
    await device.sync({ type: "incremental" });
    expect(conflicts()).toMatchObject([{ Id, Type: "conflict", Action: "" }]);
    expect(await atOrg(MACHINE, `Id = '${Id}'`)).toMatchObject([{ Name: "Typed there" }]);
  },
);

it("asks about others' changes of a record that a first sync has left alone", async () => {
  await change(MACHINE, FILLER, { Name: "Typed here" });
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there" });
  passSeconds(2);
  // The record has an edit that hasn't been sent, so this sync doesn't replace it. The others'
  // change is older than the sync, and yet the next one must not regard it as known.
  await device.sync({ type: "initial", IBs: [FILLER] });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict" }]);
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, "Name")).toMatchObject([{ Name: "Typed here" }]);
});

it.each(["what was wrong before", "an earlier change of theirs"])(
  "asks about others' changes that a sync finds while the technician still looks at %s",
  async (shown) => {
    const other = await Office.open(org);
    await change(MACHINE, FILLER, { Name: "Typed here" });
    if (shown.includes("wrong")) org.switches.mishaps.push({ kind: "trigger fails", on: "Typed here", times: 2 });
    else await other.change(MACHINE, { Id: FILLER, Name: "Typed there first" });
    await device.sync({ type: "incremental" });
    // What the technician has on his screen from now on, while the sync below finds something
    // newer.
    const records = await ask(GetSyncConflicts, undefined);
    expect(records).toHaveLength(1);
    await other.change(MACHINE, { Id: FILLER, Name: "Typed there" });
    passSeconds(2);
    await device.sync({ type: "incremental" });
    // The decision refers to the old list, about a failed trigger or the text "Typed there first".
    // It must not be applied to "Typed there", which he hasn't seen.
    await ask(UpdateSyncConflicts, {
      records: records.map((each) => ({ ...each, Action: "CLIENT_OVERRIDE" as const })),
    });
    await device.sync({ type: "incremental" });
    expect(conflicts()).toMatchObject([{ Type: "conflict", Action: "" }]);
    expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed there" }]);
  },
);

it("follows a part that others have put into a machine that isn't here", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  const other = "a0I000000000006EAA";
  const values = { Id: part!["Id"] as string, ZAVAZ__Parent__c: other, ZAVAZ__Top_Level__c: other };
  await (await Office.open(org)).change(MACHINE, values);
  await device.sync({ type: "incremental" });
  // Gives a row only if the part and the machine above it are both on the device, so that machine
  // must have been fetched as well.
  const above = `SELECT above.Id FROM ${MACHINE} AS part JOIN ${MACHINE} AS above ON above.Id = part.ZAVAZ__Parent__c`;
  expect(device.read(`${above} WHERE part.Id = '${values.Id}'`)).toEqual([{ Id: other }]);
});

it("brings what others have added to a part after they had taken it out of its machine", async () => {
  const pump = "a0I000000000002EAA";
  await (await Office.open(org)).change(MACHINE, { Id: pump, ZAVAZ__Parent__c: null, ZAVAZ__Top_Level__c: null });
  // The lamp names the pump as its topmost machine, and the device has asked for `FILLER` alone.
  // It is found only if the pump is still followed after it has left that machine.
  const lamp = { Name: "Lamp", ZAVAZ__Parent__c: pump, ZAVAZ__Top_Level__c: pump };
  await office.post(`/services/data/v60.0/sobjects/${MACHINE}`, lamp);
  await device.sync({ type: "incremental" });
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Lamp'`)).toHaveLength(1);
});

it.each([
  ["purge", "taken out", null],
  ["initial", "taken out", null],
  ["initial", "put into another machine", "a0I000000000006EAA"],
] as const)("leaves whole in a run of %s a part with unsent work that others have %s", async (type, _, machine) => {
  const [pump, seal] = ["a0I000000000002EAA", "a0I000000000003EAA"];
  // This edit hasn't been sent, and so the pump has to stay on the device whatever the run
  // removes.
  await change(MACHINE, pump, { Name: "Typed here" });
  const dispatcher = await Office.open(org);
  await dispatcher.change(MACHINE, { Id: pump, ZAVAZ__Parent__c: machine, ZAVAZ__Top_Level__c: machine });
  await dispatcher.change(MACHINE, { Id: seal, ZAVAZ__Top_Level__c: machine ?? pump });
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"false"}]';
  expect((await device.sync({ type, IBs: [] })).type).toBe("complete");
  const here = device.read(`SELECT Id FROM ${MACHINE} ORDER BY Id`).map(({ Id }) => Id);
  // The seal kit has no edit of its own but belongs to the pump, and must stay with it. If the
  // pump is in another machine now, that one is brought along, so that its link doesn't lead
  // nowhere.
  expect(here).toEqual([FILLER, pump, seal, ...(machine ? [machine] : [])]);
});

it("brings a part that others have added to a machine while the technician put it into another one", async () => {
  const other = "a0I000000000006EAA";
  await change(MACHINE, FILLER, { ZAVAZ__Parent__c: other, ZAVAZ__Top_Level__c: other });
  // In the org the lamp hangs on `FILLER`, while on the device `FILLER` is already a part of the
  // other machine. A search by the topmost machine as the device has it would miss the lamp.
  const lamp = { Name: "Lamp", ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER };
  await office.post(`/services/data/v60.0/sobjects/${MACHINE}`, lamp);
  await device.sync({ type: "incremental" });
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Lamp'`)).toHaveLength(1);
});

it("follows a place that others have put into a new one, and finds what is new within a known one", async () => {
  const [plant, hall] = ["a0S000000000001EAA", "a0S000000000002EAA"];
  const places = `/services/data/v60.0/sobjects/${PLACE}`;
  const { body: yard } = await office.post<{ id: string }>(places, { Name: "Yard" });
  await office.post(places, { Name: "Hall 7", ZAVAZ__Parent__c: plant });
  await (await Office.open(org)).change(PLACE, { Id: hall, ZAVAZ__Parent__c: yard.id });
  await device.sync({ type: "incremental" });
  // The yard is new and comes because a known place now lies in it; "Hall 7" is new and comes
  // because it lies in a known place.
  const names = device.read(`SELECT Name FROM ${PLACE} ORDER BY Name`).map(({ Name }) => Name);
  expect(names).toEqual(["Filling Hall", "Hall 7", "Northfield Plant", "Yard"]);
});

it("goes on without a field that the office has taken away", async () => {
  const [{ DescribeResult }] = device.read<{ DescribeResult: string }>(
    `SELECT DescribeResult FROM ObjectDescribe WHERE ObjectName = '${MACHINE}'`,
  ) as [{ DescribeResult: string }];
  const describe = JSON.parse(DescribeResult);
  // Makes the device believe in a field that the org doesn't have. The table needs the column,
  // too, so that only the org can stumble over it.
  describe.fields.push({ name: "ZAVAZ__Gone__c", type: "string", updateable: true });
  device.run(`ALTER TABLE ${MACHINE} ADD COLUMN ZAVAZ__Gone__c`);
  device.run(
    `UPDATE ObjectDescribe SET DescribeResult = '${JSON.stringify(describe)}' WHERE ObjectName = '${MACHINE}'`,
  );
  org.happen("a machine gets another number");
  // A query that names a missing field is refused as a whole. The machine's new number arrives
  // only if the field is left out.
  expect((await device.sync({ type: "incremental" })).type).toBe("complete");
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toEqual([{ Name: "FM-20 No. 1099" }]);
});

it("empties fields at the org, and removes here what is deleted there", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  // Filled in first, so that emptying them below is really a change: a date, a number and, with
  // the place, a reference.
  await change(MACHINE, FILLER, { ZAVAZ__Date_Installed__c: "2026-01-05", ZAVAZ__Wear__c: "12" });
  await device.sync({ type: "incremental" });
  await change(MACHINE, FILLER, { ZAVAZ__Date_Installed__c: "", ZAVAZ__Wear__c: "", ZAVAZ__Site__c: "" });
  // An edit waits for a record that is then deleted in the org. The edit must go together with the
  // record, or it would wait for ever.
  await change(MACHINE, part!["Id"] as string, { Name: "Typed here" });
  await (await Office.open(org)).delete(MACHINE, part!["Id"] as string);
  await device.sync({ type: "incremental" });
  const emptied = { ZAVAZ__Date_Installed__c: null, ZAVAZ__Wear__c: null, ZAVAZ__Site__c: null };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(emptied).join())).toMatchObject([emptied]);
  expect([...waiting(), ...device.read(`SELECT Id FROM ${MACHINE} WHERE Id = '${part!["Id"]}'`)]).toEqual([]);
});

it("says once what was typed into records that the office has deleted, also when the power goes first", async () => {
  const [place, part] = ["a0S000000000002EAA", "a0I000000000003EAA"];
  await change(MACHINE, part, { ZAVAZ__Serial_Lot_Number__c: "77", ZAVAZ__Site__c: "a0S000000000001EAA" });
  // The edits of the place now wait among the incomplete records, and those of the part among the
  // complete ones. The message below must gather both.
  await change(PLACE, place, { Name: "" }); // now the record lacks its required name
  await change(PLACE, place, { ZAVAZ__City__c: "Typed here" });
  // A decided question about the same part is still stored when the office deletes it. It must not
  // keep the edits from being reported.
  const decided = "INSERT INTO ClientSyncConflict (Id, ObjectName, Type, Message, Action)";
  device.run(`${decided} VALUES ('${part}', '${MACHINE}', 'conflict', 'About another field', 'SERVER_OVERRIDE')`);
  const dispatcher = await Office.open(org);
  for (const [object, id] of [
    [MACHINE, part],
    [PLACE, place],
  ] as const)
    await dispatcher.delete(object, id);
  // Never finishes, so the sync stands still at this point until the power goes.
  const cut = vi.spyOn(SyncRun.prototype, "createCopies").mockImplementation(() => new Promise(() => {}));
  device.service.start({ type: "incremental" });
  await vi.waitFor(() => expect(cut).toHaveBeenCalled());
  await device.losePower();
  // Has to be undone before the device starts again, or the next sync would stand still at the
  // same point.
  cut.mockRestore();
  device.restart();
  const showQuickMessage = vi.spyOn(explorer(), "showQuickMessage");
  // The first run makes up for the message that the loss of power has prevented, and the second
  // shows that it isn't repeated.
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  await device.comeToRest();
  // Fields appear under their labels, and a reference under the name of the place instead of its
  // id. The emptied name is listed as well, and the record is still called by its former one.
  const edits = 'Seal Kit: Site "Northfield Plant", Serial Lot Number "77"\nFilling Hall: Name "", City "Typed here"';
  expect(showQuickMessage.mock.calls).toEqual([["info", expect.stringContaining("deleted"), { edits }]]);
});

it("finds out after a holiday what was deleted longer ago than the org can tell", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  await (await Office.open(org)).delete(MACHINE, part!["Id"] as string);
  // Sets the last sync so far back that the org's list of deletions no longer reaches there. The
  // device has to find out in another way, by asking which of its machines still exist.
  device.run("UPDATE ClientCache SET Value = '2020-01-01T00:00:00.000Z' WHERE Key = 'LastDataSyncTime'");
  org.switches.mishaps.push({ kind: "forbidden", on: "queryAll" }); // the org doesn't list any deletions
  const machines = () => device.read(`SELECT Name FROM ${MACHINE} ORDER BY Name`).map(({ Name }) => Name);
  // Also refuses the plain question about existing machines, so that for the moment the device can
  // find out nothing.
  org.switches.mishaps.push({ kind: "forbidden", on: `SELECT Id FROM ${MACHINE}` });
  await device.sync({ type: "incremental" });
  expect(machines()).toHaveLength(3); // records that the org refuses to list may still exist
  // Takes away the refusal that was added last; the list of deletions stays forbidden.
  org.switches.mishaps.pop();
  // Has to be set back again, since the sync in between counts as the latest one.
  device.run("UPDATE ClientCache SET Value = '2020-01-01T00:00:00.000Z' WHERE Key = 'LastDataSyncTime'");
  await device.sync({ type: "incremental" });
  expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1001"]);
});

it("finds out what was deleted when the org refuses to list that", async () => {
  await (await Office.open(org)).delete(MACHINE, "a0I000000000003EAA");
  org.switches.mishaps.push({ kind: "forbidden", on: "queryAll" });
  // Here the last sync is recent, and it is only the refusal that forces the device to compare its
  // records with those that still exist.
  await device.sync({ type: "incremental" });
  expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Seal Kit'`)).toEqual([]);
});

it("finds out which places were deleted while the office kept them from the technician", async () => {
  const places = () => device.read(`SELECT Name FROM ${PLACE} ORDER BY Name`).map(({ Name }) => Name);
  expect(places()).toEqual(["Filling Hall", "Northfield Plant"]);
  // Refuses both the description of the places and every query for them, so that the device can't
  // learn anything about them, not even that one has been deleted.
  org.switches.mishaps = [`${PLACE}/describe`, `FROM ${PLACE}`].map((on) => ({ kind: "forbidden", on }));
  await device.sync({ type: "config" });
  await (await Office.open(org)).delete(PLACE, "a0S000000000002EAA");
  passSeconds(2);
  // This sync goes by without a word about the places. The deletion then lies before the latest
  // sync, and asking merely for what has happened since wouldn't bring it up.
  await device.sync({ type: "incremental" });
  org.switches.mishaps = [];
  // First the device learns that it may see places again, then it has to catch up on what it has
  // missed.
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  expect(places()).toEqual(["Northfield Plant"]);
});

it("leaves within reach what the technician has typed into parts of a machine that the office has deleted", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  const below = { ZAVAZ__Parent__c: part!["Id"] as string, ZAVAZ__Top_Level__c: FILLER };
  // The new part is in the seal kit and has `FILLER` as its topmost machine, which is about to
  // disappear.
  await make(MACHINE, "a0I_local_9_1", below); // has no name yet, and so isn't sent
  await (await Office.open(org)).delete(MACHINE, FILLER);
  await device.sync({ type: "incremental" });
  const { ibs, transients } = await ask(GetTopLevelIBs, {});
  // The nameless part must still be offered to the technician. If it kept pointing to the deleted
  // machine as the topmost one, no list would lead to it.
  expect(transients).toEqual(["a0I_local_9_1"]);
  expect(ibs.map(({ Name }) => Name)).toEqual(["Dosing Pump No. 2001"]); // the seal kit is part of the pump
});

it("deletes no new record that has got to the org in this very moment", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  await device.sync({ type: "incremental" });
  const Id = "a0I_local_1_1"; // the page still has the id from before the sync
  // The promise is kept and not awaited here, because it is expected to fail.
  const deletion = SyncData.writeRecords([{ objectName: MACHINE, operation: "delete", values: { Id } }]);
  await expect(deletion).rejects.toThrow("The org may know");
  // The deletion has no effect on the record under its new id either: the machine is still there,
  // once.
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Pump'`)).toHaveLength(1);
});
