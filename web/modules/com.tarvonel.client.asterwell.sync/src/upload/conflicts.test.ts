/*
 * Plays through how the technician's edits meet other people's changes, refusals and lost answers.
 * A test usually edits a record on the device, lets an office user change it at the org, syncs,
 * and then compares the conflicts, the waiting changes and the org's records. Mishaps, spies and
 * `beforeAnswers` place an event at an exact moment within a sync. A conflict with an empty
 * `Action` is still undecided, and most decisions are written straight into `ClientSyncConflict`.
 * Where conflicts and waiting changes are both empty, everything has been settled.
 */
import { expect, it, vi } from "vitest";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import {
  GetSyncConflicts,
  UpdateSyncConflicts,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/sync-conflicts";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { passSeconds } from "#org/crm/times";
import { SyncRun } from "../sync-run.ts";
import {
  atOrg,
  beforeAnswers,
  change,
  conflicts,
  device,
  disagreeAbout,
  FILLER,
  MACHINE,
  make,
  org,
  waiting,
} from "./testing/org-and-explorer.ts";

it.each([
  ["trigger fails", "APEX_ERROR: A trigger has failed"],
  ["service fails", "A trigger has failed"],
  ["forbidden", "You may not see this"],
] as const)("sends the other changes when the org takes one amiss: %s", async (kind, Message) => {
  const parts = (await atOrg(MACHINE, "Name IN ('Dosing Pump No. 2001', 'Seal Kit')", "Id")).map(({ Id }) =>
    String(Id),
  );
  // `FILLER` becomes Number 0 and the two parts Number 1 and Number 2. The mishap on Number 1 thus
  // strikes the middle one, `parts[0]`, and has a good change on either side.
  for (const [at, Id] of [FILLER, ...parts].entries()) await change(MACHINE, Id, { Name: `Number ${at}` });
  org.switches.mishaps.push({ kind, on: "Number 1" });
  await device.sync({ type: "incremental" });
  // Only the struck record has a note with the org's message. Its neighbours have arrived, so one
  // bad record doesn't hold back the others.
  expect(conflicts()).toMatchObject([{ Id: parts[0], Message }]);
  expect(await atOrg(MACHINE, "Name LIKE 'Number%'")).toMatchObject([{ Name: "Number 0" }, { Name: "Number 2" }]);
});

it("sends a change again of which the org has said nothing, and keeps what is decided meanwhile", async () => {
  // The unknown company gets this new record refused, which supplies the conflict that is decided
  // on below.
  await make(MACHINE, "a0I_local_5_1", { Name: "Pump", ZAVAZ__Company__c: "nobody" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  // The org leaves out its answer once. The sync still completes, and the change to `FILLER` has
  // to stay in the log for the second sync.
  org.switches.mishaps.push({ kind: "nothing to say", on: "updateRecords", times: 1 });
  expect((await device.sync({ type: "incremental" })).type).toBe("complete");
  // Lets only the first answer of the second sync trigger the decision: the counter goes from 1 to
  // 0, and later calls find it at 0 or less. The sync is then already under way and must not
  // overwrite the decision when it notes the refusal again.
  let decisions = 1;
  const asking = beforeAnswers(() => {
    if (decisions-- > 0) device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_DELETE'");
  });
  await device.sync({ type: "incremental" });
  asking.mockRestore();
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed here" }]);
  expect(conflicts()).toMatchObject([{ Id: "a0I_local_5_1", Action: "CLIENT_DELETE" }]);
});

it("sees no conflict with a change that the org has taken without an answer", async () => {
  passSeconds(2);
  // The org stores "Typed here" although "Typed here " was sent. Whoever compares only the texts
  // would take the org's version for somebody else's change.
  org.ownCode.push(({ record }) => {
    record["Name"] = String(record["Name"]).trim(); // many orgs trim texts
  });
  await change(MACHINE, FILLER, { Name: "Typed here " });
  // The org saves the change, but the device doesn't hear of it. The one sync below has to find
  // that out without a question and leave nothing waiting.
  org.switches.mishaps.push({ kind: "answer lost", on: "updateRecords", times: 1 });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed here" }]);
});

// Runs once for a record that the org knows and once for one made on the device, which is first
// sent as an insert.
it.each([FILLER, "a0I_local_1_1"])(
  "sees no conflict with what was typed into %s before the answer came, and again after a refusal",
  async (Id) => {
    passSeconds(2);
    const emptied = "ZAVAZ__Product_Name__c";
    if (Id !== FILLER) await make(MACHINE, Id, { Name: "New pump", [emptied]: "Filler" });
    await change(MACHINE, Id, { Name: "Typed", [emptied]: "" });
    let times = 0;
    // Each answer finds a newer edit, "Typed on 1" and then perhaps "Typed on 2", so the entry
    // that was sent is no longer the one in the log. The second field goes from empty to "1",
    // which checks that a sent empty value is remembered, too.
    const asking = beforeAnswers(() => change(MACHINE, Id, { Name: `Typed on ${++times}`, [emptied]: `${times}` }));
    await device.sync({ type: "incremental" });
    asking.mockRestore();
    // The second sync meets refusals, so the last edit comes on top of values that the org has
    // partly taken and partly refused. Both mishaps have to be used up by then, since "Typed on
    // and on" would match them as well.
    org.switches.mishaps.push({ kind: "trigger fails", on: "Typed on", times: 2 });
    await device.sync({ type: "incremental" });
    await change(MACHINE, Id, { Name: "Typed on and on" });
    await device.sync({ type: "incremental" });
    expect([...conflicts(), ...waiting()]).toEqual([]);
    // Looks the record up by name, because a record made on the device has another id at the org.
    // Exactly one result also shows that it wasn't inserted twice.
    expect(await atOrg(MACHINE, "Name LIKE 'Typed%'")).toMatchObject([{ Name: "Typed on and on" }]);
  },
);

// The last column is what the office enters. The word "asks" in the first one decides below
// whether a conflict is expected.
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
  // The first text sent is "Typed", and by the time of its answer the field already holds "Typed
  // on 1". The product name is therefore still being edited after each sync, while the serial
  // number "77" is settled by the first.
  const asking = beforeAnswers(() => change(MACHINE, local, { ZAVAZ__Product_Name__c: `Typed on ${++times}` }));
  // A new record is uploaded alone by its id. An existing one is synced twice, so that a later
  // text has been sent as well.
  const type = local === FILLER ? "incremental" : "insert_local_records";
  const { state } = await device.sync({ type, recordIds: [local] });
  if (local === FILLER) await device.sync({ type });
  asking.mockRestore();
  // After the insert the org's id has to be used. With no inserted record the map is empty and the
  // given id stays.
  const Id = state!.insertRecordsMap[0]?.remoteId ?? local;
  // Null or "Typed" may equal something that the device has seen or sent before. It's nevertheless
  // a new change by others and must not pass for the device's own.
  await (await Office.open(org)).change(MACHINE, { Id, [field]: there });
  await device.sync({ type: "incremental" });
  // Whether or not there is a question, the org keeps the office's value: either the technician
  // has yet to decide, or he has no open edit of that field.
  expect(conflicts()).toMatchObject(what.includes("asks") ? [{ Id, Type: "conflict" }] : []);
  expect(await atOrg(MACHINE, `Id = '${Id}'`, field)).toMatchObject([{ [field]: there }]);
});

// In each case the typed text is easily mistaken for no edit at all: an empty text, a text that
// differs by a blank at the end, and a text equal to the one at the start. `fields` replaces the
// logged entry by a bare list of names, which holds no former values.
it.each([
  { what: "emptied, as an earlier version logged it", typed: [""], fields: '["ZAVAZ__Product_Name__c"]' },
  { what: "given back its former text with a blank at the end", typed: ["Before "] },
  { what: "changed and typed back after a decision about another", typed: ["Mine", "Before"], isDecided: true },
])("asks before others' new text is replaced in a field that was $what", async ({ typed, fields, isDecided }) => {
  const [colleague, name] = [await Office.open(org), "ZAVAZ__Product_Name__c"];
  await colleague.change(MACHINE, { Id: FILLER, [name]: "Before" });
  await device.sync({ type: "incremental" });
  // Leaves a decided conflict behind before the technician types on. The decision concerned an
  // earlier state and must not count as consent to replace "Theirs".
  if (isDecided) {
    await disagreeAbout(FILLER);
    await device.sync({ type: "incremental" });
    device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
    passSeconds(2);
  }
  for (const text of typed) await change(MACHINE, FILLER, { [name]: text });
  if (fields) device.run(`UPDATE ClientSyncLog SET Fields = '${fields}'`);
  passSeconds(2);
  await colleague.change(MACHINE, { Id: FILLER, [name]: "Theirs" });
  await device.sync({ type: "incremental" });
  // The question is open, and the org's text stays untouched until it's answered.
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict", Action: "" }]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, name)).toMatchObject([{ [name]: "Theirs" }]);
});

it("sees no conflict where the technician had the others' changes before his eyes", async () => {
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, ZAVAZ__Status__c: "Retired" });
  // Brings "Retired" to the device before the technician types. His edit thus starts from the
  // office's version, and nothing in it is disputed.
  await device.sync({ type: "incremental" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, "Name, ZAVAZ__Status__c")).toMatchObject([
    { Name: "Typed here", ZAVAZ__Status__c: "Retired" },
  ]);
});

// The second user is the technician himself, working outside the explorer. What he enters there
// has to be treated like a colleague's change, so the user's name alone can't decide whose change
// it is.
it.each([
  ["a colleague at the office", "dispatch@demo.example"],
  ["the technician in Ferrodesk", "tech@demo.example"],
])("asks about what others have changed meanwhile only where both differ: %s", async (_, username) => {
  const other = await Office.open(org, username);
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  const Id = String(part!["Id"]);
  await change(MACHINE, FILLER, { Name: "Typed here", ZAVAZ__Serial_Lot_Number__c: "77" });
  await change(MACHINE, Id, { Name: "Typed here, too" });
  // The status was changed only there, and the serial number is "77" on both sides, so this record
  // merges without a question. The other record has two different names and must lead to one.
  await other.change(MACHINE, { Id: FILLER, ZAVAZ__Status__c: "Retired", ZAVAZ__Serial_Lot_Number__c: "77" });
  await other.change(MACHINE, { Id, Name: "Typed there" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id, Type: "conflict" }]);
  const both = { Name: "Typed here", ZAVAZ__Status__c: "Retired" };
  expect(await atOrg(MACHINE, "Name LIKE 'Typed%'", "Name, ZAVAZ__Status__c")).toMatchObject([
    both,
    { Name: "Typed there" },
  ]);
  // The merge has to reach the device as well, not just the org.
  expect(device.read(`SELECT * FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toMatchObject([both]);
});

it.each([
  ["the same field", { Name: "Typed there" }, true],
  ["another one", { ZAVAZ__Status__c: "Retired" }, false],
])("misses nothing that others type into %s right before a change is sent", async (_, values, isAsked) => {
  await change(MACHINE, FILLER, { Name: "Typed here" });
  const { offer } = SyncRun.prototype;
  // Wraps only the first `offer`. The office's change then falls between reading the org's version
  // and sending, where the first merge can't see it. The org has to object, and the record is
  // merged again.
  vi.spyOn(SyncRun.prototype, "offer").mockImplementationOnce(async function (this: SyncRun, ...question) {
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...values });
    return offer.apply(this, question);
  } as typeof offer);
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject(isAsked ? [{ Id: FILLER, Type: "conflict" }] : []);
  // For the same field, `values` overwrites "Typed here", so the office's text is expected. For
  // another field both values stand side by side.
  const together = { Name: "Typed here", ...values };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(together).join())).toMatchObject([together]);
});

it("asks no longer about others' changes when they have taken them back", async () => {
  const other = await Office.open(org);
  await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" });
  await other.change(MACHINE, { Id: FILLER, ZAVAZ__Serial_Lot_Number__c: "78" });
  // Synced twice to show that an undecided question stays a single one.
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict" }]);
  await change(MACHINE, FILLER, { Name: "Typed later" });
  // The serial number goes back to what it was before both edits. Only the technician's "77" then
  // differs from the common starting point, so it can be sent and the question goes away without a
  // decision.
  await other.change(MACHINE, { Id: FILLER, ZAVAZ__Serial_Lot_Number__c: "1001", ZAVAZ__Status__c: "Retired" });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const both = { Name: "Typed later", ZAVAZ__Serial_Lot_Number__c: "77", ZAVAZ__Status__c: "Retired" };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(both).join())).toMatchObject([both]);
  expect(device.read(`SELECT * FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toMatchObject([both]);
});

it("leaves a field to others once the technician has typed its former value back, also where he was asked about it", async () => {
  // Read before the first edit, since the technician later has to type exactly this text.
  const [{ Name: before }] = device.read<{ Name: string }>(`SELECT Name FROM ${MACHINE} WHERE Id = '${FILLER}'`) as [
    { Name: string },
  ];
  await change(MACHINE, FILLER, { Name: "Typed here" });
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there" });
  passSeconds(2);
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict" }]);
  // With the former name back, the technician has no change of his own left. The open question has
  // to vanish, and the office's name has to come to the device instead of being overwritten by the
  // old one.
  await change(MACHINE, FILLER, { Name: before });
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const there = await atOrg(MACHINE, `Id = '${FILLER}'`);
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
  // Puts the name back, so the logged edit no longer changes anything and the sync can drop it.
  await change(MACHINE, FILLER, pump!);
  const { findAllowed } = Http.prototype;
  // Counts the reads at the org to hit one moment: the first or the second read of the sync. The
  // serial number typed just then must not disappear together with the dropped edit.
  let questions = 0;
  const asking = vi.spyOn(Http.prototype, "findAllowed").mockImplementation(async function (this: Http, ...asked) {
    if (++questions === question) await change(MACHINE, FILLER, { ZAVAZ__Serial_Lot_Number__c: "77" });
    return findAllowed.apply(this, asked);
  } as typeof findAllowed);
  await device.sync({ type: "incremental" });
  asking.mockRestore();
  // Checks only the conflicts, as the serial number may still be waiting after this sync. The next
  // one has to deliver it.
  expect(conflicts()).toEqual([]);
  await device.sync({ type: "incremental" });
  expect([...conflicts(), ...waiting()]).toEqual([]);
  const both = { ...pump, ZAVAZ__Serial_Lot_Number__c: "77" };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(both).join())).toMatchObject([both]);
});

// The wording of each case also steers the test: "right before", "stumbles", "looks" and "another"
// are searched for below.
it.each([
  "while the next sync looks at it again",
  "and the org's own code stumbles over it then",
  "about what had come right before the request",
  "and others change another field before he syncs",
])("asks only once where the technician prefers his version %s", async (when) => {
  const decide = () => device.run("UPDATE ClientSyncConflict SET Action = 'CLIENT_OVERRIDE'");
  const disagree = async () => (await Office.open(org)).change(MACHINE, { Id: FILLER, Name: "Typed there" });
  await change(MACHINE, FILLER, { Name: "Typed here" });
  // The office's change comes only after the first merge, so the question arises from the org's
  // objection and not from the comparison beforehand.
  if (when.includes("right before")) {
    const { offer } = SyncRun.prototype;
    vi.spyOn(SyncRun.prototype, "offer").mockImplementationOnce(async function (this: SyncRun, ...question) {
      await disagree();
      return offer.apply(this, question);
    } as typeof offer);
  } else await disagree();
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Type: "conflict", Action: "" }]);
  passSeconds(2);
  if (when.includes("stumbles")) org.switches.mishaps.push({ kind: "trigger fails", on: "Typed here", times: 2 });
  // The decision falls into the running sync, which may already have read the conflict as
  // undecided. It must neither be lost nor lead to a second question.
  if (when.includes("looks")) {
    const { findAllowed } = Http.prototype;
    vi.spyOn(Http.prototype, "findAllowed").mockImplementationOnce(async function (this: Http, ...question) {
      decide();
      return findAllowed.apply(this, question);
    } as typeof findAllowed);
  } else decide();
  // A change to another field after the decision doesn't touch what was decided, so it mustn't
  // reopen the question.
  if (when.includes("another")) {
    await (await Office.open(org)).change(MACHINE, { Id: FILLER, ZAVAZ__Status__c: "Retired" });
  }
  // The first sync may meet the refusals or learn of the decision too late. After the second, the
  // technician's version has to be at the org.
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
  // The decision was made about "Typed there". "Typed later" is a text that the technician hasn't
  // seen, so his decision must not cover it.
  await other.change(MACHINE, { Id: FILLER, Name: "Typed later" });
  passSeconds(2);
  // A first sync fetches the record anew. If it took "Typed later" for known, the next upload
  // would replace that text without a question.
  await device.sync({ type: "initial", IBs: [FILLER] });
  await device.sync({ type: "incremental" });
  // The empty `Action` shows that the old decision no longer applies.
  expect(conflicts()).toMatchObject([{ Type: "conflict", Action: "" }]);
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed later" }]);
});

it.each([FILLER, "a0I_local_1_1"])(
  "asks before an edit on the open page of %s replaces what a sync has brought there since",
  async (opened) => {
    if (opened !== FILLER) await make(MACHINE, opened, { Name: "New pump" });
    // Keeps the record as the open page shows it. The page goes on using this state although syncs
    // change the stored record underneath.
    const [asRead] = device.read<StoredRecord>(`SELECT * FROM ${MACHINE} WHERE Id = '${opened}'`);
    const { state } = await device.sync({ type: "incremental" });
    const Id = state!.insertRecordsMap[0]?.remoteId ?? opened;
    await (await Office.open(org)).change(MACHINE, { Id, Name: "Typed there", ZAVAZ__Status__c: "Retired" });
    await change(MACHINE, Id, { ZAVAZ__Wear__c: "12" }); // so that the technician made the last change
    await device.sync({ type: "incremental" });
    // Writes as the page does, handing over the state it was opened with. That state, and not the
    // stored record, tells which text the technician saw when he typed.
    const edit = (values: Record<string, string>) =>
      SyncData.writeRecords([
        { objectName: MACHINE, operation: "update", values: { Id, ...values }, asRead: asRead as Values },
      ]);
    // Nobody else has changed the serial number since the page was opened, so the outdated page
    // does no harm here.
    await edit({ ZAVAZ__Serial_Lot_Number__c: "77" });
    expect(conflicts()).toEqual([]);
    // The page still shows the old name, while the device already holds "Typed there". Compared
    // with the stored record alone, this edit would look as if the technician had seen that name.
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
  // The first sync finds a waiting edit and leaves the record alone. The office's change is older
  // than this sync, yet the next one must still notice it.
  await device.sync({ type: "initial", IBs: [FILLER] });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id: FILLER, Type: "conflict" }]);
  // Once decided, the technician's name goes out with the next sync, and neither the question nor
  // the log entry remains.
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
    // Either way one entry results for the technician to look at: a refusal by the org or a
    // conflict with the office's first text.
    if (shown.includes("wrong")) org.switches.mishaps.push({ kind: "trigger fails", on: "Typed here", times: 2 });
    else await other.change(MACHINE, { Id: FILLER, Name: "Typed there first" });
    await device.sync({ type: "incremental" });
    // Reads the entries as they are before the office types again. They stand for a screen that
    // stays open during the next sync.
    const records = await ask(GetSyncConflicts, undefined);
    expect(records).toHaveLength(1);
    await other.change(MACHINE, { Id: FILLER, Name: "Typed there" });
    passSeconds(2);
    await device.sync({ type: "incremental" });
    // Saves the decision from the outdated screen. It refers to the earlier entry, so it must not
    // let "Typed here" replace "Typed there", which the technician hasn't seen yet.
    await ask(UpdateSyncConflicts, {
      records: records.map((each) => ({ ...each, Action: "CLIENT_OVERRIDE" as const })),
    });
    await device.sync({ type: "incremental" });
    expect(conflicts()).toMatchObject([{ Type: "conflict", Action: "" }]);
    expect(await atOrg(MACHINE, `Id = '${FILLER}'`)).toMatchObject([{ Name: "Typed there" }]);
  },
);
