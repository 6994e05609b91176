/*
 * Runs whole syncs between a device and an org while a technician and colleagues rearrange the
 * same machines, parts and places, and checks what both sides end up with. The technician's work
 * goes in through `ask`, `change` and `make`, that of the others through `Office` sessions or
 * direct posts. `atOrg` then reads the org, while `waiting`, `conflicts` and `device.read` show
 * what is left on the device. The order of the steps is what each test is about: whoever writes
 * before, during or between two syncs decides what has to be merged. A conflict is answered by
 * setting its `Action` in the table, and the next sync acts on that.
 */
import { expect, it, vi } from "vitest";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { SaveRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/save-record";
import { GetSyncConflicts } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/sync-conflicts";
import { UpdateIBHierarchy } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/update-ib-hierarchy";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { Rights } from "#org/crm/rights";
import { passSeconds } from "#org/crm/times";
import { Refusal } from "#org/refusal";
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
  office,
  org,
  PLACE,
  waiting,
} from "./testing/org-and-explorer.ts";

// Each row names what is given up, the disputed record, and the topmost machine and place where
// the parts must end up. The words "place", "power" and "update" in the first column also steer
// the test, so rewording a row changes what it does. Giving up the place gives up the new parent
// too, hence FILLER as topmost; giving up mere wear leaves the move into a0I000000000004EAA
// standing.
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
  // Only the rows about the place say which value the others have entered. For wear, the choice of
  // the field is left to the helper.
  await disagreeAbout(Id, what.includes("place") ? { ZAVAZ__Site__c: site } : undefined);
  await device.sync({ type: "incremental" });
  // The technician's answer to all open conflicts: the org's version is preferred. It has no
  // effect before the next sync.
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  if (what.includes("power")) {
    // From here on, writing any record fails until `mockRestore`. An empty list gets through,
    // though nothing is written for it either, since the real method is replaced.
    const cut = vi.spyOn(SyncData, "writeRecords").mockImplementation(async ({ length }) => {
      if (length > 0) throw new Error("The power is gone");
    });
    // The result isn't looked at, but the error has to be handled within the sync: if it came out
    // here, the test would fail.
    await device.sync({ type: "incremental" });
    cut.mockRestore();
  }
  if (what.includes("update")) {
    // Puts what is stored about the given-up move into a list under one key, so that {"a":1} would
    // become [{"a":1}]. Without the inner `json`, SQLite would put the value into the list as a
    // quoted string.
    const asOneList = "Key = 'GivenUpMoves', Value = json_array(json(Value))";
    device.run(`UPDATE ClientCache SET ${asOneList} WHERE Key LIKE 'GivenUpMove%'`);
    // The next sync has to get by without these entries as well.
    device.run("DELETE FROM ClientCache WHERE Key LIKE 'MovedMachine%'");
  }
  await device.sync({ type: "incremental" });
  // The machine itself is left out, so exactly its two parts must be found. One that had stayed
  // under another topmost machine or in another place would be missing from the list.
  const together = `ZAVAZ__Top_Level__c = '${top}' AND ZAVAZ__Site__c = '${site}' AND Id != '${FILLER}'`;
  expect(await atOrg(MACHINE, together)).toMatchObject([{ Name: "Dosing Pump No. 2001" }, { Name: "Seal Kit" }]);
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

// The technician and the others move different records of one family, so neither has typed over
// the other. A null in `elsewhere` means that the others take the record out of its machine, and
// an empty `into` that the technician does.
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
  const there = { ZAVAZ__Parent__c: move.elsewhere, ZAVAZ__Top_Level__c: move.elsewhere, ZAVAZ__Site__c: yard };
  const dispatcher = await Office.open(org);
  await dispatcher.change(MACHINE, { Id: move.other, ...there });
  // What the others do to the remaining parts, so that the org's data is consistent. If the pump
  // is taken out, it becomes the topmost machine of its seal; if it goes into a0I000000000006EAA,
  // the seal gets that one.
  const part = { ZAVAZ__Top_Level__c: move.elsewhere ?? move.other, ZAVAZ__Site__c: yard };
  const parts = ["a0I000000000002EAA", "a0I000000000003EAA"].filter((Id) => Id !== move.other);
  for (const Id of parts) await dispatcher.change(MACHINE, { Id, ...part });
  // Changes may still wait after this first sync, but there must be no question. Only after the
  // second one does nothing wait any more.
  await device.sync({ type: "incremental" });
  expect(conflicts()).toEqual([]);
  await device.sync({ type: "incremental" });
  expect(waiting()).toEqual([]);
  const links = "ZAVAZ__Parent__c, ZAVAZ__Top_Level__c";
  // The org gives null for an empty link, so the empty `into` of the third row is compared as
  // null.
  const own = { ZAVAZ__Parent__c: move.into || null, ZAVAZ__Top_Level__c: move.into || null };
  expect(await atOrg(MACHINE, `Id = '${move.moved}'`, links)).toMatchObject([own]);
  expect(await atOrg(MACHINE, `Id = '${move.other}'`, `${links}, ZAVAZ__Site__c`)).toMatchObject([there]);
});

// The technician moves the whole machine, while a colleague has taken the pump out together with
// its seal. Their place must stand whether or not it differs from the one where they were.
it.each([
  { what: "left there", Site: "a0S000000000002EAA" },
  { what: "put elsewhere", Site: "a0S000000000004EAA" },
])("brings no part along that others have taken out of a machine, and $what", async ({ Site }) => {
  const [pump, seal] = ["a0I000000000002EAA", "a0I000000000003EAA"];
  // With an empty parent the machine stays a topmost one, and only its place changes.
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent: "", Site: "a0S000000000001EAA" } });
  const dispatcher = await Office.open(org);
  await dispatcher.change(MACHINE, {
    Id: pump,
    ZAVAZ__Parent__c: null,
    ZAVAZ__Top_Level__c: null,
    ZAVAZ__Site__c: Site,
  });
  // The pump is topmost now, so its seal has to name it instead of the former machine.
  await dispatcher.change(MACHINE, { Id: seal, ZAVAZ__Top_Level__c: pump, ZAVAZ__Site__c: Site });
  // Looked at after either sync, since a follow-up change could also raise a question in the
  // second one.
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

// Here both have typed different values into the same field of the same record, which can't be
// merged. So there must be exactly one question, for a topmost machine as well as for a part.
it.each([FILLER, "a0I000000000002EAA"])("asks about the topmost machine of %s that both have typed", async (Id) => {
  await change(MACHINE, Id, { ZAVAZ__Top_Level__c: "a0I000000000004EAA" });
  await (await Office.open(org)).change(MACHINE, { Id, ZAVAZ__Top_Level__c: "a0I000000000006EAA" });
  await device.sync({ type: "incremental" });
  expect(conflicts()).toMatchObject([{ Id, Type: "conflict" }]);
});

it("leaves a part where it was when the technician has moved it away from there and back", async () => {
  const [seal, yard] = ["a0I000000000003EAA", "a0S000000000004EAA"];
  await (await Office.open(org)).change(MACHINE, { Id: seal, ZAVAZ__Site__c: yard });
  // Makes the yard the value that the technician's edits start from. The two changes below lead
  // away from it and back, so in the end there is nothing to send.
  await device.sync({ type: "incremental" });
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
  // The callback may run for many answers of the sync. The flag is set before anything is awaited,
  // so that an answer arriving meanwhile doesn't start the same moves again.
  const asking = beforeAnswers(async () => {
    if (isOut) return;
    isOut = true;
    // The colleague names the line as topmost because the machine is going into it. Right
    // afterwards the technician takes the machine out, so this link is outdated and the seal has
    // to get FILLER instead.
    await (await Office.open(org)).change(MACHINE, { Id: seal, ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: line });
    await move("");
  });
  await device.sync({ type: "incremental" });
  asking.mockRestore();
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${seal}'`, "ZAVAZ__Top_Level__c")).toMatchObject([
    { ZAVAZ__Top_Level__c: FILLER },
  ]);
});

it("leaves a part in the place that others have chosen for it when its machine's move is given up", async () => {
  const [seal, yard] = ["a0I000000000003EAA", "a0S000000000004EAA"];
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent: "", Site: "a0S000000000001EAA" } });
  await disagreeAbout(FILLER, { ZAVAZ__Site__c: "a0S000000000003EAA" });
  await device.sync({ type: "incremental" });
  // Comes after the question has been raised but before its answer is sent. Undoing the machine's
  // move mustn't put the seal back to where it was before.
  await (await Office.open(org)).change(MACHINE, { Id: seal, ZAVAZ__Site__c: yard });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  // The org's timestamps are only exact to the second, so the colleague's change and the next sync
  // shouldn't fall into the same one.
  passSeconds();
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${seal}'`, "ZAVAZ__Site__c")).toMatchObject([{ ZAVAZ__Site__c: yard }]);
});

// The list tells for each sync whether something is still refused. If the machine itself may not
// move, it takes two answers until all rests; if only its parts may not, one is enough. The title
// shows just the first two values.
it.each([
  ["machines", "", [true, true, false]],
  ["machines", "a0I000000000004EAA", [true, true, false]],
  ["parts", "a0I000000000004EAA", [true, false, false]],
])("lets moves of %s into %o rest that the org refuses, also of new parts", async (what, Parent, rounds) => {
  await device.sync({ type: "ib", IBs: ["a0I000000000004EAA"] });
  const places = ["ZAVAZ__Site__c", "ZAVAZ__Top_Level__c"];
  // A rule of the org's own. New records have no `before` and are let through, so the new pump can
  // be created but not moved later. Null, undefined and empty text count as the same value, and
  // with "parts" the machine itself may move.
  org.ownCode.push(({ object, record, before }) => {
    const isFixed = object === MACHINE && (what === "machines" || record["Id"] !== FILLER);
    const isMoved = isFixed && before && places.some((name) => (record[name] || "") !== (before[name] || ""));
    if (isMoved) throw new Refusal(400, "Machines stay where they are");
  });
  const Site = "a0S000000000001EAA";
  await ask(UpdateIBHierarchy, { objectName: MACHINE, record: { Id: FILLER, Parent, Site } });
  // With no parent the machine is topmost itself, so the new pump names it in both links.
  const links = { ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: Parent || FILLER, ZAVAZ__Site__c: Site };
  await make(MACHINE, "a0I_local_1_1", { Name: "New Pump", ...links });
  // Waiting changes and conflicts must come and go together: a refused change without a question
  // would never be settled. After the last round there is nothing left to answer.
  for (const isRefused of rounds) {
    await device.sync({ type: "incremental" });
    expect([waiting().length > 0, conflicts().length > 0]).toEqual([isRefused, isRefused]);
    device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  }
});

// Giving up the sale leaves all with the customer whom the others chose, 001000000000003AAA.
// Giving up only a part's wear leaves the sale standing, so all belong to 001000000000002AAA.
it.each([
  ["the sale of the machine", FILLER, "001000000000003AAA"],
  ["the wear of a part", "a0I000000000002EAA", "001000000000002AAA"],
])("leaves a machine and its parts with one customer when %s is given up", async (what, Id, owner) => {
  const record = { Id: FILLER, ZAVAZ__Company__c: "001000000000002AAA" };
  const meta = [{ name: "ZAVAZ__Company__c", readOnly: false }];
  await ask(SaveRecord, { objectName: MACHINE, meta, record, dataValidationRules: [], requiredFields: {} });
  await disagreeAbout(Id, what.includes("sale") ? { ZAVAZ__Company__c: owner } : undefined);
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  await device.sync({ type: "incremental" });
  // The brackets are needed, since AND binds more tightly than OR: without them the machine would
  // be found whoever its customer is.
  const family = `(Id = '${FILLER}' OR ZAVAZ__Top_Level__c = '${FILLER}')`;
  expect(await atOrg(MACHINE, `${family} AND ZAVAZ__Company__c = '${owner}'`)).toHaveLength(3);
});

it("leaves a part the customer that was chosen for it when the sale of its machine to the same one is given up", async () => {
  const [pump, sold, there] = ["a0I000000000002EAA", "001000000000002AAA", "001000000000003AAA"];
  const meta = [{ name: "ZAVAZ__Company__c", readOnly: false }];
  // The pump goes to another customer and then to the buyer of the machine. Its value equals the
  // one from the sale, yet it was chosen for the pump itself, so it must outlast the sale.
  for (const [Id, owner] of [[FILLER, sold] as const, [pump, there] as const, [pump, sold] as const]) {
    const record = { Id, ZAVAZ__Company__c: owner };
    await ask(SaveRecord, { objectName: MACHINE, meta, record, dataValidationRules: [], requiredFields: {} });
  }
  await disagreeAbout(FILLER, { ZAVAZ__Company__c: there });
  await device.sync({ type: "incremental" });
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  const owners = await atOrg(MACHINE, `Id IN ('${FILLER}', '${pump}')`, "Id, ZAVAZ__Company__c");
  expect(owners).toMatchObject([
    { Id: pump, ZAVAZ__Company__c: sold },
    { Id: FILLER, ZAVAZ__Company__c: there },
  ]);
  // By default, LIKE in SQLite ignores the case of ASCII letters, so this finds keys in any
  // spelling of the word. No note about the sale may outlive it.
  expect(device.read("SELECT * FROM ClientCache WHERE Key LIKE 'SOLD%'")).toEqual([]);
});

// The technician changes both fields and the others only one, but customer and place are disputed
// as a whole. Otherwise the machine could end up in the place of a customer whom it doesn't belong
// to.
it.each([{ ZAVAZ__Company__c: "001000000000003AAA" }, { ZAVAZ__Site__c: "a0S000000000003EAA" }])(
  "asks about customer and place together, and gives up both, where others have changed only %o",
  async (there) => {
    const own = { ZAVAZ__Company__c: "001000000000002AAA", ZAVAZ__Site__c: "a0S000000000004EAA" };
    const meta = Object.keys(own).map((name) => ({ name, readOnly: false }));
    const record = { Id: FILLER, ...own };
    // Read before the first sync, while the org still has its former values.
    const [before] = await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(own).join());
    await ask(SaveRecord, { objectName: MACHINE, meta, record, dataValidationRules: [], requiredFields: {} });
    await disagreeAbout(FILLER, there);
    await device.sync({ type: "incremental" });
    // The org's former values with the others' change on top. In the first row that is the new
    // customer and the old place. `attributes` comes with each queried record but isn't a field,
    // so it is left out.
    const { attributes: _, ...orgs } = { ...before, ...there } as Record<string, unknown>;
    expect(await ask(GetSyncConflicts, undefined)).toMatchObject([{ disputed: orgs }]);
    device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
    await device.sync({ type: "incremental" });
    const family = `Id = '${FILLER}' OR ZAVAZ__Top_Level__c = '${FILLER}'`;
    // Three records, the machine and its two parts, must all be back at the org's customer and
    // place.
    expect(await atOrg(MACHINE, family, Object.keys(own).join())).toMatchObject([orgs, orgs, orgs]);
    expect([waiting(), conflicts()]).toEqual([[], []]);
  },
);

// The words "decide", "signal", "begins" and "ends" choose the steps below, so a new row mustn't
// contain one of them by accident. In each case the part still names FILLER as topmost when it
// arrives, although that machine goes into the line.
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
  if (which.includes("decide")) await disagreeAbout(pump);
  if (!which.includes("ends")) await putIn();
  if (!which.includes("begins")) await move();
  // The connection isn't cut at once, but 10 ms after an answer is about to come, so that the
  // machine can still be sent. The sync then has to end as canceled.
  if (which.includes("signal")) beforeAnswers(() => setTimeout(() => (device.isConnected = false), 10));
  if (which.includes("ends")) {
    // The real method is kept before it is replaced, so that the colleague's change can be slipped
    // in and the sync still gets its answer. As it is detached from its object, it needs `call`
    // with the current run.
    const { getServerUser } = SyncRun.prototype; // called once everything has been downloaded
    vi.spyOn(SyncRun.prototype, "getServerUser").mockImplementationOnce(async function (this: SyncRun) {
      await putIn();
      return getServerUser.call(this);
    });
  }
  // Not awaited yet: in the row where the sync begins first, the technician's move has to happen
  // while it is running.
  const sync = device.sync({ type: "incremental" });
  if (which.includes("begins")) await move();
  expect((await sync).type).toBe(which.includes("signal") ? "canceled" : "complete");
  // Takes away what intervenes in the answers, so that the connection, once restored, isn't cut
  // again by the syncs that follow.
  vi.restoreAllMocks();
  device.isConnected = true;
  device.run("UPDATE ClientSyncConflict SET Action = 'SERVER_OVERRIDE'");
  passSeconds();
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, `Id = '${pump}'`, "ZAVAZ__Top_Level__c")).toMatchObject([{ ZAVAZ__Top_Level__c: line }]);
  // One more sync, after which no note about moved machines may be left. Otherwise parts would go
  // on being moved on account of a move long finished.
  await device.sync({ type: "incremental" });
  expect(device.read("SELECT * FROM ClientCache WHERE Key LIKE 'Moved%'")).toEqual([]);
});

it("lets a new part follow the machine that a colleague has put into another one meanwhile", async () => {
  const [whole, yard] = ["a0I000000000004EAA", "a0S000000000004EAA"];
  const links = { ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER, ZAVAZ__Site__c: "a0S000000000002EAA" };
  // The new records have only local ids. The seal names the pump by such an id as its parent,
  // while both name FILLER as topmost, so the seal has to follow although its own parent hasn't
  // moved.
  await make(MACHINE, "a0I_local_1_1", { Name: "New Pump", ...links });
  await make(MACHINE, "a0I_local_1_2", { Name: "New Seal", ...links, ZAVAZ__Parent__c: "a0I_local_1_1" });
  const moved = { ZAVAZ__Parent__c: whole, ZAVAZ__Top_Level__c: whole, ZAVAZ__Site__c: yard };
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...moved });
  await device.sync({ type: "incremental" });
  const together = `ZAVAZ__Top_Level__c = '${whole}' AND ZAVAZ__Site__c = '${yard}' AND Name LIKE 'New%'`;
  expect(await atOrg(MACHINE, together)).toMatchObject([{ Name: "New Pump" }, { Name: "New Seal" }]);
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it("leaves new parts to the office when the technician may not change what the org has", async () => {
  vi.spyOn(Rights.prototype, "mayChange").mockReturnValue(false);
  // Lets the device learn that existing records can't be changed, before the new part is made.
  await device.sync({ type: "config" });
  await make(MACHINE, "a0I_local_1_1", { Name: "New Pump", ZAVAZ__Parent__c: FILLER, ZAVAZ__Top_Level__c: FILLER });
  // The spy on the prototype applies to everybody, so it is lifted for the colleague's change and
  // set again for the technician's syncs.
  vi.restoreAllMocks();
  const whole = "a0I000000000004EAA";
  const moved = { ZAVAZ__Parent__c: whole, ZAVAZ__Top_Level__c: whole };
  await (await Office.open(org)).change(MACHINE, { Id: FILLER, ...moved });
  vi.spyOn(Rights.prototype, "mayChange").mockReturnValue(false);
  for (let times = 0; times < 2; times++) await device.sync({ type: "incremental" });
  vi.restoreAllMocks();
  // The new part must not leave behind a follow-up change that the org would refuse time and
  // again.
  expect([waiting(), conflicts()]).toEqual([[], []]);
});

it("leaves the parts of a machine where the office has them when it only gets another name", async () => {
  // Only the topmost machine and the place differ, which are the values that a moved machine
  // passes on to its parts. Sending a new name mustn't pass them on.
  const lent = { ZAVAZ__Top_Level__c: "a0I000000000004EAA", ZAVAZ__Site__c: "a0S000000000004EAA" };
  await (await Office.open(org)).change(MACHINE, { Id: "a0I000000000002EAA", ...lent });
  await change(MACHINE, FILLER, { Name: "Filler 2" });
  await device.sync({ type: "incremental" });
  expect(await atOrg(MACHINE, "Id = 'a0I000000000002EAA'", Object.keys(lent).join())).toMatchObject([lent]);
});

it("follows a part that others have put into a machine that isn't here", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  const other = "a0I000000000006EAA";
  const values = { Id: part!["Id"] as string, ZAVAZ__Parent__c: other, ZAVAZ__Top_Level__c: other };
  await (await Office.open(org)).change(MACHINE, values);
  await device.sync({ type: "incremental" });
  // The inner join gives a row only if the other machine is on the device too, so a part with a
  // dangling link would fail the test.
  const above = `SELECT above.Id FROM ${MACHINE} AS part JOIN ${MACHINE} AS above ON above.Id = part.ZAVAZ__Parent__c`;
  expect(device.read(`${above} WHERE part.Id = '${values.Id}'`)).toEqual([{ Id: other }]);
});

it("brings what others have added to a part after they had taken it out of its machine", async () => {
  const pump = "a0I000000000002EAA";
  await (await Office.open(org)).change(MACHINE, { Id: pump, ZAVAZ__Parent__c: null, ZAVAZ__Top_Level__c: null });
  // The lamp names the pump as topmost, not FILLER. Looking only for parts of the machine that the
  // device knew as topmost wouldn't find it.
  const lamp = { Name: "Lamp", ZAVAZ__Parent__c: pump, ZAVAZ__Top_Level__c: pump };
  await office.post(`/services/data/v60.0/sobjects/${MACHINE}`, lamp);
  await device.sync({ type: "incremental" });
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Lamp'`)).toHaveLength(1);
});

// The run is given no machines to fetch, but the unsent name has to survive it. The pump must be
// kept with all that it belongs to, as the org has it now.
it.each([
  ["purge", "taken out", null],
  ["initial", "taken out", null],
  ["initial", "put into another machine", "a0I000000000006EAA"],
] as const)("leaves whole in a run of %s a part with unsent work that others have %s", async (type, _, machine) => {
  const [pump, seal] = ["a0I000000000002EAA", "a0I000000000003EAA"];
  await change(MACHINE, pump, { Name: "Typed here" });
  const dispatcher = await Office.open(org);
  await dispatcher.change(MACHINE, { Id: pump, ZAVAZ__Parent__c: machine, ZAVAZ__Top_Level__c: machine });
  await dispatcher.change(MACHINE, { Id: seal, ZAVAZ__Top_Level__c: machine ?? pump });
  device.answers["CHECKEXTERNAL"] = '[{"Installed":"false"}]';
  expect((await device.sync({ type, IBs: [] })).type).toBe("complete");
  const here = device.read(`SELECT Id FROM ${MACHINE} ORDER BY Id`).map(({ Id }) => Id);
  // The seal stays with the pump, and if the pump has gone into another machine, that one has to
  // come along too.
  expect(here).toEqual([FILLER, pump, seal, ...(machine ? [machine] : [])]);
});

it("brings a part that others have added to a machine while the technician put it into another one", async () => {
  const other = "a0I000000000006EAA";
  await change(MACHINE, FILLER, { ZAVAZ__Parent__c: other, ZAVAZ__Top_Level__c: other });
  // At the org the machine is still topmost, so the lamp names it. On the device it is already
  // part of another one, and looking only under that one would miss the lamp.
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
  // The yard is unknown to the device and can only be found upwards from the hall that it knows.
  // "Hall 7" is the opposite case, found downwards from the known plant.
  await (await Office.open(org)).change(PLACE, { Id: hall, ZAVAZ__Parent__c: yard.id });
  await device.sync({ type: "incremental" });
  const names = device.read(`SELECT Name FROM ${PLACE} ORDER BY Name`).map(({ Name }) => Name);
  expect(names).toEqual(["Filling Hall", "Hall 7", "Northfield Plant", "Yard"]);
});
