/*
 * Checks how a sync carries out the technician's decisions about records that the org has refused
 * or that others have changed. Typically a first sync writes a row into ClientSyncConflict, its
 * Action is then set to CLIENT_DELETE or SERVER_OVERRIDE, and the next sync acts on it. Tests
 * mostly set the Action with plain SQL; where it matters what the technician has seen, the
 * decision goes through UpdateSyncConflicts. Empty results from conflicts and waiting mean that
 * nothing is left to decide or to send, and the rows at the org and on the device show whose text
 * has won.
 */
import { expect, it, vi } from "vitest";
import {
  GetSyncConflicts,
  UpdateSyncConflicts,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/sync-conflicts";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { passSeconds } from "#org/crm/times";
import { SyncRun } from "../sync-run.ts";
import {
  atOrg,
  change,
  conflicts,
  device,
  FILLER,
  MACHINE,
  make,
  office,
  org,
  PLACE,
  waiting,
} from "./testing/org-and-explorer.ts";

it("lets the technician give up what the org refuses, and what others have changed", async () => {
  // No account has the id "nobody", so the org refuses this place.
  await make(PLACE, "a0S_local_4_1", { Name: "Hall 5", ZAVAZ__Account__c: "nobody" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  // The office also changes the status, which the technician hasn't touched. It must come down
  // without becoming part of the dispute.
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there", ZAVAZ__Status__c: "Retired" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toEqual([
    { Id: "a0S_local_4_1", Type: "error", Message: "Account: there is no record nobody", Action: "" },
    { Id: FILLER, Type: "conflict", Message: "Conflict: Record modified online", Action: "" },
  ]);
  // The refused place now lacks its name as well. It must still be listed, and it must still be
  // possible to give it up.
  await change(PLACE, "a0S_local_4_1", { Name: "" });
  const shown = await ask(GetSyncConflicts, undefined);
  // a new record has no version in the org to go back to
  expect(shown.map(({ Operation }) => Operation)).toEqual(["insert", "update"]);
  // A refusal has no disputed fields. In the dispute, the name alone counts, as the status was
  // changed on one side only.
  expect(shown.map(({ disputed }) => disputed)).toEqual([undefined, { Name: "Typed there" }]);
  // Gives up the new place altogether, and takes the org's version of the machine.
  device.run("UPDATE ClientSyncConflict SET Action = IIF(Type = 'error', 'CLIENT_DELETE', 'SERVER_OVERRIDE')");
  await device.sync({ type: "incremental" });
  const places = device.read(`SELECT Id FROM ${PLACE} WHERE Id = 'a0S_local_4_1'`);
  expect([...conflicts(), ...waiting(), ...places]).toEqual([]);
  expect(device.read(`SELECT Name, ZAVAZ__Status__c AS status FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toEqual([
    { Name: "Typed there", status: "Retired" },
  ]);
});

// Each case lists what differs from the common expectation below. The serial number 77 was typed
// on the device and isn't disputed, so it has to reach the org in all three.
it.each([
  { meanwhile: "nothing else happens", there: { Name: "Typed there", ZAVAZ__Serial_Lot_Number__c: "77" } },
  { meanwhile: "others go on typing there", there: { Name: "Typed later", ZAVAZ__Serial_Lot_Number__c: "77" } },
  { meanwhile: "the power goes once the org's version is here", there: { ZAVAZ__Serial_Lot_Number__c: "77" } },
])("only gives up the disputed field when $meanwhile", async ({ meanwhile, there }) => {
  const other = await Office.open(org);
  await change(MACHINE, FILLER, { Name: "Typed here", ZAVAZ__Serial_Lot_Number__c: "77" });
  await other.change(MACHINE, { Id: FILLER, Name: "Typed there", ZAVAZ__Status__c: "Retired" });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  // Versions are told apart by their LastModifiedDate, which notingDispute takes in whole seconds,
  // so a later change needs a later second.
  passSeconds(2);
  if (meanwhile.includes("others")) await other.change(MACHINE, { Id: FILLER, Name: "Typed later" });
  if (meanwhile.includes("power")) {
    // The connection breaks when the serial number is to be sent. The next sync must still send
    // it, without bringing back the name that was given up.
    org.switches.mishaps.push({ kind: "cut", on: "updateRecords", times: 9 });
    await device.sync({ type: "incremental" });
    // Some of the nine cuts may be left over, and would break the next sync too.
    org.switches.mishaps.length = 0;
  }
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  // The case's own values come last and win: "Typed later" replaces "Typed there" in the second
  // case, while the third keeps the common name.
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
      const { getServerUser } = SyncRun.prototype; // called once everything has been downloaded
      // Types in the middle of the sync and then goes on with the real method. This happens once,
      // so the second sync runs undisturbed.
      vi.spyOn(SyncRun.prototype, "getServerUser").mockImplementationOnce(async function (this: SyncRun) {
        await type();
        return getServerUser.call(this);
      });
    }
    // The second sync shows that the question stays open, and that the old decision isn't applied
    // late to the new text.
    for (const _ of [1, 2]) await device.sync({ type: "incremental" });
    const [shown] = await ask(GetSyncConflicts, undefined);
    expect(shown).toMatchObject({ Action: "", record: { Name: "Typed again" }, disputed: { Name: "Typed there" } });
    // Without a new decision, the text typed again must not overwrite the org's name.
    expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed there" }]);
  },
);

it.each(["after a sync", "during a sync"])(
  "takes a decision only about the fields that the list has shown, if it is made %s that finds another one",
  async (when) => {
    await change(MACHINE, FILLER, { Name: "Typed here" });
    // The office changes both fields, but so far the technician has typed into the name alone, so
    // the first sync finds one disputed field.
    const there = { Name: "Typed there", ZAVAZ__Serial_Lot_Number__c: "88" };
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...there });
    await device.sync({ type: "incremental" });
    // Makes the serial number a second disputed field, 77 here against 88 there, in the same
    // version of the org's record.
    await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" });
    const [shown] = await ask(GetSyncConflicts, undefined);
    // Hands back the row as the list showed it, so that the decision can be held against the
    // question now stored.
    const decide = () => ask(UpdateSyncConflicts, { records: [{ ...shown!, Action: "SERVER_OVERRIDE" }] });
    const { findAllowed } = Http.prototype; // reads the org's version, which the question is then about
    const reading = vi.spyOn(Http.prototype, "findAllowed").mockImplementationOnce(async function (this: Http, query) {
      // The old question is still stored at this moment, so the decision is accepted. When the
      // sync then notes the dispute, type and date are the same but the disputed fields are not,
      // so noting sets the Action back to "".
      if (when.startsWith("during")) expect(await decide()).toBe(true);
      return findAllowed.call(this, query) as Promise<never[]>;
    });
    await device.sync({ type: "incremental" });
    reading.mockRestore();
    // By now the stored question covers both fields, and a decision made from the older list is
    // turned down.
    if (when.startsWith("after")) expect(await decide()).toBe(false);
    await device.sync({ type: "incremental" });
    // In both cases the technician is asked again, now about both fields, and the typed values
    // stay on the device.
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
  // Without its required name the place can't be sent, so the city has to wait as well. The org's
  // name fills the gap once the technician prefers it.
  await change(PLACE, hall, { Name: "" });
  await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" }); // it is in that place
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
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
  // Goes straight into the table, past the way in which change records an edit. The sync has to go
  // by the name that the row has now.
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
  // Yard is then older than the first sync, so looking for recent changes alone wouldn't bring it
  // back in the second.
  passSeconds(2);
  await device.sync({ type: "incremental" });
  device.run(`DELETE FROM ${PLACE} WHERE Name = 'Yard'`); // as a purge does, since no record on the device refers to it
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  await device.sync({ type: "incremental" });
  const above = `SELECT above.Name FROM ${PLACE} AS part JOIN ${PLACE} AS above ON above.Id = part.ZAVAZ__Parent__c`;
  // The inner join gives a row only if both places are on the device; with Yard missing, the
  // result would be empty.
  expect(device.read(`${above} WHERE part.Id = '${hall}'`)).toEqual([{ Name: "Yard" }]);
});

it("removes a record that the technician gives up, and the org has no more", async () => {
  const gone = "a0I000000000999EAA"; // deleted so long ago that the org no longer lists it
  device.run(`UPDATE ${MACHINE} SET Id = '${gone}' WHERE Name = 'Seal Kit'`);
  // The org knows no record with this id, so it can't take the edit, nor is there a version to go
  // back to.
  await change(MACHINE, gone, { Name: "Typed here" });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting(), ...device.read(`SELECT Id FROM ${MACHINE} WHERE Id = '${gone}'`)]).toEqual([]);
});

it("sends what hangs on a new record that the technician has given up", async () => {
  const [place, machine, part, screw] = ["a0S_local_7_1", "a0I_local_7_2", "a0I_local_7_3", "a0I_local_7_4"] as const;
  // The parent matters: it is the place that the filler is handed to when Hall 6 goes.
  await make(PLACE, place, { Name: "Hall 6", ZAVAZ__Account__c: "nobody", ZAVAZ__Parent__c: "a0S000000000001EAA" });
  await make(MACHINE, machine, { Name: "Pump", ZAVAZ__Company__c: "nobody" });
  await make(MACHINE, part, { Name: "Part", ZAVAZ__Parent__c: machine, ZAVAZ__Top_Level__c: machine });
  await make(MACHINE, screw, { Name: "Screw", ZAVAZ__Parent__c: part, ZAVAZ__Top_Level__c: machine });
  await change(MACHINE, FILLER, { ZAVAZ__Site__c: place });
  await device.sync({ type: "incremental" });
  // This touches every conflict. Part and screw reach the org in the end, so they were merely
  // waiting for the refused machine and had no conflict of their own.
  device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_DELETE'");
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const fields = "Name, ZAVAZ__Site__r.Name, ZAVAZ__Top_Level__r.Name";
  // The filler ends up in Northfield Plant, the parent of Hall 6, and not in the place where it
  // was before. The part has lost the machine above it and is now topmost itself, so the screw
  // names the part as its topmost one.
  expect(await atOrg(MACHINE, `Id = '${FILLER}' OR Name IN ('Part', 'Screw')`, fields)).toMatchObject([
    { ZAVAZ__Site__r: { Name: "Northfield Plant" } },
    { Name: "Part", ZAVAZ__Top_Level__r: null },
    { Name: "Screw", ZAVAZ__Top_Level__r: { Name: "Part" } },
  ]);
});

it("leaves a machine where the org has it when the new place to which it was moved is given up", async () => {
  const where = () => atOrg(MACHINE, `Id = '${FILLER}'`, "ZAVAZ__Site__c");
  const before = await where();
  // Unlike Hall 6 above, this place has no parent that could take over the machine, so the move
  // itself is given up.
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
  // The org handles the request but its answer gets lost, so the device can't tell whether the
  // place exists there. discardRecords has to settle that before it may remove anything.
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
    // Stands for code that the org runs when a record is saved. It also alters the zip code, but
    // just on creation, so later updates keep what they send.
    org.ownCode.push(({ object, record, before }) => {
      if (object === PLACE) record["Name"] = "Hall 09"; // so that the device doesn't recognise it
      if (object === PLACE && !before) record["ZAVAZ__Zip__c"] = "D-24103";
    });
    const made = { Name: "Hall 9", ZAVAZ__Zip__c: "24103", ZAVAZ__City__c: "Typed first" };
    await make(PLACE, local, { ...made, ZAVAZ__Parent__c: "a0S000000000001EAA" });
    // The org gets "Sent". Typing "Typed first" again later is therefore a real change, although
    // it equals the value with which the place was made.
    await change(PLACE, local, { ZAVAZ__City__c: "Sent" });
    // The first insert is taken without the device hearing of it, and the next two fail. So the
    // device notes a refusal for a place that the org already has.
    org.switches.mishaps.push(
      { kind: "answer lost", on: "insertRecords", times: 1 },
      { kind: "trigger fails", on: "insertRecords", times: 2 },
    );
    await device.sync({ type: "incremental" });
    expect(conflicts()).toMatchObject([{ Id: local }]);
    const [taken] = await atOrg(PLACE, "Name = 'Hall 09'", "Id");
    const Id = String(taken!["Id"]); // it has also been downloaded
    await change(PLACE, local, { ZAVAZ__City__c: "Typed first", ZAVAZ__Zip__c: "24104" });
    // Back to the zip code that was sent, so there is no change left to send, and the org's own
    // D-24103 must stay.
    await change(PLACE, local, { ZAVAZ__Zip__c: "24103" }); // changed back
    // The device now holds the place twice, under its local id and under the org's. The copy typed
    // into last is the second of the pair, and its street must win whichever it is.
    const copies = last.includes("made") ? [Id, local] : [local, Id];
    for (const copy of copies) await change(PLACE, copy, { ZAVAZ__Street__c: `Typed into ${copy}` });
    await device.sync({ type: "incremental" });
    const typed = {
      ZAVAZ__City__c: "Typed first",
      ZAVAZ__Street__c: `Typed into ${copies[1]}`,
      ZAVAZ__Zip__c: "D-24103",
    };
    expect(await atOrg(PLACE, "Name = 'Hall 09'", Object.keys(typed).join())).toMatchObject([typed]);
    // One row is left, under the org's id: the two copies have become one.
    expect(device.read(`SELECT * FROM ${PLACE} WHERE Name = 'Hall 09'`)).toMatchObject([{ Id, ...typed }]);
    expect([...conflicts(), ...waiting()]).toEqual([]);
  },
);
