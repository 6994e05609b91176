/*
 * Runs whole syncs between a test device and a test org, and checks how records made under local
 * ids reach the org and take over its ids. A test makes or changes records on the device, sets up
 * trouble through the org's switches, its own code or spied prototypes, and then syncs. It
 * compares what the org holds, what the device holds, which entries still wait and which conflicts
 * are noted. Mishaps stay in a shared list, so tests that need a later sync to succeed empty that
 * list first. Where local ids matter, insertRecordsMap of the finished sync gives the pairs of
 * local and org ids.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { holdEdit, readHeldEdit } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/held-edits";
import { DeleteRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/delete-records";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { Rights } from "#org/crm/rights";
import { Refusal } from "#org/refusal";
import { signIn } from "#org/testing/visitor";
import { SyncRun } from "../sync-run.ts";
import {
  atOrg,
  change,
  conflicts,
  device,
  FILLER,
  MACHINE,
  make,
  org,
  PLACE,
  waiting,
} from "./testing/org-and-explorer.ts";

// The records are made in the reverse of the order they must be sent in: the part refers to the
// machine, and the machine to the place. Sending them as they were made would refer to ids that
// the org doesn't have yet.
it("sends records after those to which they refer, and an incomplete one with all below it when it is complete", async () => {
  const [place, part, machine] = ["a0S_local_1_1", "a0I_local_1_2", "a0I_local_1_3"] as const;
  await make(MACHINE, part, { Name: "Seal", ZAVAZ__Parent__c: machine, ZAVAZ__Top_Level__c: machine });
  await make(MACHINE, machine, { Name: "Pump", ZAVAZ__Site__c: place });
  await make(PLACE, place, {});
  await device.sync({ type: "incremental" });
  // The place without a name is not in this list itself. It holds back the machine that refers to
  // it and, through the machine, the part, which doesn't mention the place at all.
  expect(waiting()).toEqual([part, machine].map((Id) => ({ Id, Pending: "true" })));

  await change(PLACE, place, { Name: "Hall 3" });
  const { state } = await device.sync({ type: "incremental" });
  // Naming the place releases the whole chain within one sync, each record after the one it refers
  // to.
  expect(state!.insertRecordsMap.map(({ localId }) => localId)).toEqual([place, machine, part]);
  const fields = "Name, ZAVAZ__Parent__r.Name, ZAVAZ__Top_Level__r.Name, ZAVAZ__Site__r.Name";
  expect(await atOrg(MACHINE, "Name IN ('Seal', 'Pump')", fields)).toMatchObject([
    { Name: "Pump", ZAVAZ__Parent__r: null, ZAVAZ__Site__r: { Name: "Hall 3" } },
    { Name: "Seal", ZAVAZ__Parent__r: { Name: "Pump" }, ZAVAZ__Top_Level__r: { Name: "Pump" } },
  ]);
  expect(waiting()).toEqual([]);
});

// An empty list of ids must not be read as no restriction: the pump still waits afterwards, and
// the sync counts as complete.
it("ends, and sends nothing, where it is asked for no record in particular", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  const end = await device.sync({ type: "insert_local_records", recordIds: [] });
  expect([end.type, waiting().length]).toEqual(["complete", 1]);
});

it("sends again, without a question, what the org can't save just because somebody else is saving there", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  await change(MACHINE, FILLER, { Name: "Filler 9" });
  const saved = new Set();
  // Refuses the first save of each name and lets the next one pass. Pump is an insert and Filler 9
  // an update, so both ways of sending have to cope with a locked row.
  org.ownCode.push(({ object, record }) => {
    if (object !== MACHINE || saved.has(record["Name"])) return undefined;
    saved.add(record["Name"]);
    throw new Refusal(400, "UNABLE_TO_LOCK_ROW, unable to obtain exclusive access to this record");
  });
  await device.sync({ type: "incremental" });
  // One sync was enough, so the second attempt took place within it, and the temporary refusal
  // left no conflict behind.
  expect([waiting(), conflicts()]).toEqual([[], []]);
  expect(await atOrg(MACHINE, "Name IN ('Filler 9', 'Pump')")).toHaveLength(2);
});

it("asks the technician nothing where the org's own code stumbles only once over a record", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  await change(MACHINE, FILLER, { Name: "Filler 9" });
  // One failure for each name, so that the insert and the update both stumble once and must both
  // recover in the same sync.
  for (const on of ["Pump", "Filler 9"]) org.switches.mishaps.push({ kind: "trigger fails", on, times: 1 });
  await device.sync({ type: "incremental" });
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it.each(["before", "after"])("keeps an edit that the rules hold back %s its records get their ids", async (when) => {
  const [place, machine] = ["a0S_local_1_1", "a0I_local_1_2"];
  await make(PLACE, place, { Name: "Hall 3" });
  await make(MACHINE, machine, { Name: "New pump" });
  // The edit is held under the machine's local id and also points to the place by its local id, so
  // both the key and the value have to be renamed.
  const hold = () => holdEdit(machine, { ZAVAZ__Site__c: ["", place] });
  if (when === "before") await hold();
  const { state } = await device.sync({ type: "incremental" });
  // Here the edit is stored with local ids that the sync has already replaced in the tables, so
  // renaming at the time of the sync can't have reached it.
  if (when === "after") await hold();
  const ids = Object.fromEntries(state!.insertRecordsMap.map(({ localId, remoteId }) => [localId, remoteId]));
  device.openPage();
  expect(await readHeldEdit({ Id: ids[machine]! })).toMatchObject({ edited: { ZAVAZ__Site__c: ids[place] } });
});

// The edit is held for a machine that the reset itself asks for, so it is not lost merely because
// its record is gone from the device.
it("forgets an edit that the rules hold back when the device is filled anew: it may be a colleague's", async () => {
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
  org.switches.forgetsLocalIds = forgetsLocalIds;
  // The org stores "Twin" where the device has sent "Twin ", so a plain comparison of sent and
  // stored names would find no match.
  org.ownCode.push(({ record }) => {
    record["Name"] = String(record["Name"]).trim(); // many orgs trim texts
  });
  for (const Id of ["a0I_local_2_1", "a0I_local_2_2"]) await make(MACHINE, Id, { Name: "Twin " });
  org.switches.mishaps.push({ kind, on: "insertRecords", times: 1 });
  await device.sync({ type: "incremental" });
  // Two is the exact number: one would mean that the twins were taken for a single machine, three
  // or four that some were sent again after the org had them.
  expect(await atOrg(MACHINE, "Name = 'Twin'")).toHaveLength(2);
  // The device must also give the twins two different org ids, and have neither left under its
  // local id.
  expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Twin' AND Id NOT LIKE '%local%'`)).toHaveLength(2);
});

it.each([true, false])(
  "sends all others, once, where one new record makes the org stumble: %o",
  async (forgetsLocalIds) => {
    org.switches.forgetsLocalIds = forgetsLocalIds;
    device.choice = "onRetry";
    // Poison stands in the middle, at index 2, so its id is a0I_local_8_2. Equal names around it
    // mean that the four others can't be told apart by name.
    const names = ["Twin", "Twin", "Poison", "Twin", "Twin"];
    for (const [index, Name] of names.entries()) await make(MACHINE, `a0I_local_8_${index}`, { Name });
    // The failure for Poison has no count and lasts until the list is emptied below. The lost
    // answers stop after two, so the sync also has to find out what the org took in those
    // requests.
    org.switches.mishaps.push(
      { kind: "trigger fails", on: "Poison" },
      { kind: "answer lost", on: "insertRecords", times: 2 },
    );
    expect((await device.sync({ type: "incremental" })).type).toBe("complete");
    const reason = { Id: "a0I_local_8_2", Type: "error", Message: "APEX_ERROR: A trigger has failed", Action: "" };
    expect(conflicts()).toEqual([reason]);
    expect(waiting()).toMatchObject([{ Id: reason.Id }]);
    // Exactly four: repeated attempts to get past Poison must not insert a twin a second time.
    expect(await atOrg(MACHINE, "Name = 'Twin'")).toHaveLength(4);
    expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Twin' AND Id NOT LIKE '%local%'`)).toHaveLength(4);

    // Once the cause is gone, the refused machine goes through with the next sync, without any
    // further change to it by the technician.
    org.switches.mishaps.length = 0;
    await device.sync({ type: "incremental" });
    expect([...conflicts(), ...waiting()]).toEqual([]);
  },
);

it("gives new machines their own ids, too, when the org answers for them in another order", async () => {
  const ids = ["a0I_local_3_1", "a0I_local_3_2"];
  for (const Id of ids) await make(MACHINE, Id, { Name: `Pump ${Id}` });
  // The real method is kept before the spy replaces it, so the wrapper can call it without calling
  // itself.
  const { askService } = SyncRun.prototype;
  const asking = vi.spyOn(SyncRun.prototype, "askService").mockImplementation(async function (
    this: SyncRun,
    ...question
  ) {
    const answer = await askService.apply(this, question);
    const { recordsStatus = [] } = answer as { recordsStatus?: object[] };
    // Labels each status with the local id at its position and then reverses the list. The status
    // for a0I_local_3_2 thus comes first, and matching by position would swap the two ids.
    return { recordsStatus: recordsStatus.map((status, at) => ({ ...status, localId: ids[at] })).reverse() };
  });
  const { state } = await device.sync({ type: "incremental" });
  asking.mockRestore();
  const machines = await atOrg(MACHINE, "Name LIKE 'Pump a0I%'", "Id, Name");
  // Each name contains the machine's local id, so a swapped pair shows: the org's record with that
  // id would bear the other machine's name.
  const named = state!.insertRecordsMap.map(({ localId, remoteId }) => ({ Id: remoteId, Name: `Pump ${localId}` }));
  expect(machines).toMatchObject(named);
  // Without this check, two empty lists would match above and the test would pass with nothing
  // sent.
  expect(named).toHaveLength(2);
});

it("sends a new machine whose record type the office has removed, and lets the org choose another one", async () => {
  await make(MACHINE, "a0I_local_7_1", { Name: "Pump", RecordTypeId: "012000000000099AAA" });
  await make(MACHINE, "a0I_local_7_2", { Name: "Seal", RecordTypeId: "012000000000022AAA" });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  // Only the removed record type is dropped. Seal keeps its own, which shows that the type isn't
  // simply left out of each new machine.
  expect(await atOrg(MACHINE, "Name IN ('Pump', 'Seal')", "Name, RecordTypeId")).toMatchObject([
    { Name: "Pump", RecordTypeId: null },
    { Name: "Seal", RecordTypeId: "012000000000022AAA" },
  ]);
});

it.each(["this customer", "all customers"])("sends a new part whose customer is hidden: %s", async (hidden) => {
  const [Id, owner] = ["a0I_local_1_1", "001000000000002AAA"];
  const { viewOf, knows } = Rights.prototype;
  // Hides the one customer in both cases. The second spy adds to this, for "all customers", that
  // the object Account isn't known at all.
  const viewing = vi.spyOn(Rights.prototype, "viewOf").mockImplementation(function (this: Rights, object) {
    const sees = viewOf.call(this, object);
    return (record) => record["Id"] !== owner && sees(record);
  });
  const knowing = vi.spyOn(Rights.prototype, "knows").mockImplementation(function (this: Rights, object) {
    return knows.call(this, object) && !(object === "Account" && hidden === "all customers");
  });
  await make(MACHINE, Id, { Name: "Valve", ZAVAZ__Company__c: owner, ZAVAZ__Parent__c: FILLER });
  await device.sync({ type: "incremental" });
  // The first sync ends with a conflict for the part. Nothing is changed on the device before the
  // second sync, which then gets it through.
  expect(conflicts()).toMatchObject([{ Id }]);
  await device.sync({ type: "incremental" });
  for (const restriction of [viewing, knowing]) restriction.mockRestore();
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const valves = device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Valve' AND ZAVAZ__Parent__c = '${FILLER}'`);
  // Local ids start with "a0I_", so this pattern can't match one: the valve must be there under an
  // id from the org.
  expect(valves).toContainEqual({ Id: expect.stringMatching(/^a0I0/) });
});

it("knows a new machine again that others have changed before its id has arrived", async () => {
  await make(MACHINE, "a0I_local_2_3", { Name: "Pump" });
  // The org takes the machine, but the device doesn't learn its id, and "onCancel" ends the
  // attempts. The next steps rely on the device still using the local id.
  org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords", times: 4 });
  device.choice = "onCancel";
  await device.sync({ type: "incremental" });
  const [taken] = await atOrg(MACHINE, "Name = 'Pump'", "Id");
  await (await Office.open(org)).change(MACHINE, { Id: taken!["Id"] as string, Name: "Renamed" });
  // Both sides have now changed the machine: the office its name under the org's id, the
  // technician its status under the local one.
  await change(MACHINE, "a0I_local_2_3", { ZAVAZ__Status__c: "Retired" });
  org.switches.mishaps.length = 0;
  await device.sync({ type: "incremental" });
  // One record with the same id and the office's name: the machine was neither inserted again nor
  // given its old name back.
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
    const [taken] = await atOrg(PLACE, "Name LIKE 'Hall a0S%'", "Id");
    await change(PLACE, places[0], { ZAVAZ__City__c: "Typed here" });
    await (await Office.open(org)).change(PLACE, { Id: taken!["Id"] as string, ZAVAZ__City__c: "Typed there" });
    // Swaps the lost answer for a failure of the org itself, so the device can't get the missing
    // ids from a smooth second insert.
    org.switches.mishaps.splice(0, 1, { kind, on: "insertRecords", times: 3 });
    await device.sync({ type: "incremental" });
    // The conflict is noted under the org's id, so the place got it in spite of the failures. City
    // was sent as Kiel and then changed on both sides, hence a conflict and not a silent
    // overwrite.
    expect(conflicts()).toMatchObject([{ Id: taken!["Id"], Type: "conflict" }]);
    expect(await ask(DeleteRecords, { node: { id: places[1], nodeType: "LOCATION" } })).toBe(false);
    // The org keeps the office's text while the conflict is open, and the untouched second place
    // stays as it was sent, without a copy.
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
  // A machine without a name counts as incomplete, yet the org already has it. The sync must still
  // fetch its id, though it can't send the emptied name.
  await change(MACHINE, "a0I_local_1_1", { Name: "" });
  const { state } = await device.sync({ type: "incremental" });
  const Id = state!.insertRecordsMap[0]!.remoteId;
  const incomplete = () => device.read("SELECT Id FROM ClientSyncLogTransient");
  // The incomplete entry has moved from the local id to the org's, so completing it becomes an
  // update of the existing record.
  expect(incomplete()).toEqual([{ Id }]);
  await change(MACHINE, Id, { Name: "Pump 2" });
  await device.sync({ type: "incremental" });
  expect([...incomplete(), ...waiting()]).toEqual([]);
  // A single match shows that the completed name went to the machine the org had already, not to a
  // second one.
  expect(await atOrg(MACHINE, "Name LIKE 'Pump%'")).toMatchObject([{ Name: "Pump 2" }]);
});

it("has a new machine once when a first sync brings it after its answer got lost", async () => {
  // The pump hangs below FILLER, the machine the first sync asks for, so that sync brings the
  // org's copy while the device still has its own under the local id.
  await make(MACHINE, "a0I_local_2_4", { Name: "Pump", ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER });
  org.switches.mishaps.push({ kind: "answer lost", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  const [sent] = device.read<{ Value: string }>("SELECT Value FROM ClientCache WHERE Key = 'UnansweredInserts'");
  expect(sent!.Value).not.toContain("ZAVAZ__IsSwapped__c"); // the org may tick it by default
  org.switches.mishaps.length = 0;
  await device.sync({ type: "initial", IBs: [FILLER] });
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Pump'`)).toHaveLength(1);
});

it("doesn't take an earlier place that a purge has removed for a new one that the org has never got", async () => {
  org.switches.forgetsLocalIds = true;
  await make(PLACE, "a0S_local_6_1", { Name: "Hall" });
  await device.sync({ type: "incremental" });
  // Removes the row directly in the device's table, without a change to send, so the org still has
  // the first Hall.
  device.run(`DELETE FROM ${PLACE} WHERE Name = 'Hall'`);
  await make(PLACE, "a0S_local_6_2", { Name: "Hall" });
  // The busy org turns the first request down, so the device has to work out whether its new Hall
  // arrived. The older Hall has the same name and is the wrong answer.
  org.switches.mishaps.push({ kind: "busy", on: "insertRecords", times: 1 });
  await device.sync({ type: "incremental" });
  expect(await atOrg(PLACE, "Name = 'Hall'")).toHaveLength(2);
});

it("sends a new machine after one with nearly the same name has got to the org from Ferrodesk", async () => {
  org.switches.forgetsLocalIds = true;
  await make(MACHINE, "a0I_local_6_3", { Name: "Pump 1.1" });
  org.switches.mishaps.push({ kind: "busy", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  org.switches.mishaps.length = 0;
  const application = await signIn(org, "tech@demo.example");
  // Creates the machine straight at the org, past the device, while Pump 1.1 is still unsent. The
  // names differ by just a dot, so a loose text search could take one for the other.
  await application.post(`/services/data/v60.0/sobjects/${MACHINE}`, { Name: "Pump 11" });
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, "Name LIKE 'Pump 1%'")).toMatchObject([{ Name: "Pump 1.1" }, { Name: "Pump 11" }]);
});

it("sends the new records that Ferrodesk needs, and nothing else", async () => {
  const [place, machine] = ["a0S_local_3_1", "a0I_local_3_2"] as const;
  await make(PLACE, place, { Name: "Hall 4" });
  await make(MACHINE, machine, { Name: "Fan", ZAVAZ__Site__c: place });
  await make(MACHINE, "a0I_local_3_3", { Name: "Other fan" });
  // Only the machine is asked for. The place goes along, and first, because the machine refers to
  // it; the other fan has no tie to them and keeps waiting.
  const { state } = await device.sync({ type: "insert_local_records", recordIds: [machine] });
  expect(state!.insertRecordsMap.map(({ localId }) => localId)).toEqual([place, machine]);
  expect(waiting()).toMatchObject([{ Id: "a0I_local_3_3" }]);
  const again = await device.sync({ type: "insert_local_records", recordIds: [machine] });
  // Asking again by the old local id gives the same pair as before. The place, first of the two
  // pairs, is missing this time, as it no longer has to be sent.
  expect(again.state!.insertRecordsMap).toEqual(state!.insertRecordsMap.slice(1));
});

it("says why new records have to wait", async () => {
  org.switches.forgetsLocalIds = true;
  await make(PLACE, "a0S_local_5_2", { Name: "Hall 5" });
  org.switches.mishaps.push({ kind: "busy", on: "insertRecords" });
  await device.sync({ type: "incremental" });
  expect(device.heard).toContainEqual({ type: "error", msg: expect.stringContaining("busy") });
});

it("ends, and keeps a new machine, when the org never says anything of it", async () => {
  await make(MACHINE, "a0I_local_5_1", { Name: "Pump" });
  const offering = vi.spyOn(SyncRun.prototype, "offer").mockResolvedValue({ answer: null });
  // Registered before the sync, so the prototype is restored even if an expectation below fails.
  onTestFinished(() => offering.mockRestore());
  // With no answer at all, the sync has to give up by itself instead of asking on and on, and the
  // machine stays in the log for a later one.
  expect((await device.sync({ type: "incremental" })).type).toBe("canceled");
  expect(waiting()).toMatchObject([{ Id: "a0I_local_5_1" }]);
});
