/*
 * Checks how parts follow a machine that was moved on the device, when others change the same
 * machines at the org. A simulated org serves a working device and an office, which stands for
 * everybody else. The usual course is to save on the device, change something at the office, sync
 * several times and then compare the org's records. Many tests also expect the device to have
 * nothing left to send, which shows that the corrections come to an end and don't go back and
 * forth.
 */
import { expect, it, onTestFinished } from "vitest";
import { passSeconds } from "#org/crm/times";
import { readData } from "#org/data-files";
import { startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { UPLOAD } from "../syncs.ts";
import { Office } from "../testing/office.ts";
import { USERNAME } from "../testing/sync-device.ts";
import { WorkingDevice } from "../upload/testing/working-device.ts";
import "../steps.ts";
import "../upload.ts";

const MACHINES = "ZAVAZ__Installed_Product__c";
/**
 * An empty result means that neither log holds a change any more.
 */
const UNSENT = "SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSuccSyncLog";
/**
 * Each call copies the upload steps, so syncs don't share arrays. The order matters: parts can
 * only follow once others' changes have been fetched.
 */
const steps = () => [...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"], ["SyncLeftBehindMachines"]];

it("brings after a moved machine what was built into it on another device, and parts that were added as lines", async () => {
  const org = await startOrg();
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  const [hall, yard] = ["a0S000000000001EAA", "a0S000000000002EAA"];
  const make = (Name: string, values = {}) => device.save(MACHINES, { Name, ...values });
  const press = await make("Press", { ZAVAZ__Site__c: hall });
  await make("Pump", { ZAVAZ__Site__c: hall, ZAVAZ__Parent__c: press, ZAVAZ__Top_Level__c: press });
  await make("Line", { ZAVAZ__Site__c: yard });
  await device.sync(steps());
  // The office needs ids that the org knows, so they are read by name after the first sync and not
  // taken from make.
  const idOf = (name: string) =>
    device.read<{ Id: string }>(`SELECT Id FROM ${MACHINES} WHERE Name = '${name}'`)[0]!.Id;
  const [whole, pump, line] = ["Press", "Pump", "Line"].map(idOf) as [string, string, string];

  const built = { ZAVAZ__Site__c: hall, ZAVAZ__Parent__c: pump, ZAVAZ__Top_Level__c: whole };
  // The device hasn't heard of the valve when it moves the press, so it can't move the valve along
  // at that moment.
  await (await Office.open(org, USERNAME)).add(MACHINES, { Name: "Valve", ...built });
  const moved = { ZAVAZ__Site__c: yard, ZAVAZ__Top_Level__c: line };
  await device.save(MACHINES, { Id: whole, ZAVAZ__Parent__c: line, ...moved });
  await device.save(MACHINES, { Id: pump, ...moved });
  // Motor and rotor name only their parent. Their topmost machine and site have to be found by way
  // of the pump, for the rotor through two levels.
  const motor = await make("Motor", { ZAVAZ__Parent__c: pump });
  await make("Rotor", { ZAVAZ__Parent__c: motor });
  passSeconds();
  // The first sync fetches the valve and corrects the parts on the device, and the second uploads
  // those corrections.
  for (let times = 0; times < 2; times++) await device.sync(steps());

  const names = "Name, ZAVAZ__Top_Level__c, ZAVAZ__Site__c";
  const q = `SELECT ${names} FROM ${MACHINES} WHERE Name IN ('Valve', 'Motor', 'Rotor') ORDER BY Name`;
  const office = await signIn(org);
  const { body } = await office.get<{ records: object[] }>(`/services/data/v60.0/query?${new URLSearchParams({ q })}`);
  // All three parts have to end in the yard with the line as topmost machine, although the office
  // had put the valve in the hall under the press.
  expect(body.records).toMatchObject(["Motor", "Rotor", "Valve"].map((Name) => ({ Name, ...moved })));
  expect(device.read(UNSENT)).toEqual([]);
  device.stop();
  await org.stop();
});

it.each([
  "about which the technician has something to decide",
  "that comes when the signal has gone after the upload",
  "that comes while the sync runs",
])("brings after a moved machine a part %s", async (which) => {
  const org = await startOrg();
  const [whole, line, pump] = ["a0I000000000001EAA", "a0I000000000004EAA", "a0I000000000006EAA"];
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  await device.save(MACHINES, { Id: whole, ZAVAZ__Parent__c: line, ZAVAZ__Top_Level__c: line });
  // Words in the titles select the case, so a changed title must keep "decide", "signal" or
  // "while". Here both sides type a name for the same pump, which makes a conflict.
  if (which.includes("decide")) await device.save(MACHINES, { Id: pump, Name: "Typed here" });
  // The move is already at the org when the office builds the pump in, so the part arrives after
  // its machine's change has been sent.
  if (which.includes("while")) await device.sync(steps());
  const values = { Id: pump, ZAVAZ__Parent__c: whole, ZAVAZ__Top_Level__c: whole, Name: "Typed there" };
  await (await Office.open(org)).change(MACHINES, values);
  passSeconds();
  // The shortened list ends with the upload: neither the fetch nor the step that moves parts runs
  // in this sync.
  await device.sync(which.includes("signal") ? steps().slice(0, UPLOAD.length) : steps());
  // Decides every open conflict for the server. In cases without a conflict it changes no row.
  device.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  for (let times = 0; times < 2; times++) await device.sync(steps());
  const office = await signIn(org);
  const [found] = await office.query(`SELECT ZAVAZ__Top_Level__c FROM ${MACHINES} WHERE Id = '${pump}'`);
  // The office named the press as topmost machine, but the press now stands in the line, so the
  // line is expected.
  expect(found).toMatchObject({ ZAVAZ__Top_Level__c: line });
  device.stop();
  await org.stop();
});

// The second case has no Parent, so the machine changes its site but isn't built into anything.
it.each([
  { where: "into another one", links: { ZAVAZ__Top_Level__c: "a0I000000000004EAA" }, Parent: "a0I000000000004EAA" },
  { where: "to another place", links: { ZAVAZ__Site__c: "a0S000000000001EAA" } },
])("leaves a part to others who have taken it out of a machine that the technician has moved $where", async (move) => {
  const org = await startOrg();
  const [whole, pump] = ["a0I000000000001EAA", "a0I000000000002EAA"];
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  device.set("IPAD018_SET016", "true");
  await device.save(MACHINES, { Id: whole, ...move.links, ...(move.Parent && { ZAVAZ__Parent__c: move.Parent }) });
  // The device moves the pump along with its machine, while the office takes the same pump out of
  // it.
  await device.save(MACHINES, { Id: pump, ...move.links });
  const alone = { ZAVAZ__Parent__c: null, ZAVAZ__Top_Level__c: null };
  await (await Office.open(org)).change(MACHINES, { Id: pump, ...alone });
  passSeconds();
  await device.sync(steps());
  // The two changes to the pump must be settled without asking the technician.
  expect(device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  await device.sync(steps());
  expect(device.read(UNSENT)).toEqual([]);
  const [found] = await (await signIn(org)).query(
    `SELECT ZAVAZ__Parent__c, ZAVAZ__Top_Level__c, ZAVAZ__Site__c FROM ${MACHINES} WHERE Id = '${pump}'`,
  );
  // Neither side writes this site in the test: it is the one that the pump had at the org. So in
  // the second case the device's new site for the pump has to be given up too.
  expect(found).toMatchObject({ ...alone, ZAVAZ__Site__c: "a0S000000000002EAA" });
  device.stop();
  await org.stop();
});

it("leaves it to an org whose own code names another topmost machine", async () => {
  const org = await startOrg();
  // The org overwrites the topmost machine with the parent on saving. The valve is sent with the
  // press and stored with the pump, so a device that insisted on the press would send the same
  // correction after every sync.
  org.ownCode.push(({ object, record }) => {
    if (object === MACHINES) record["ZAVAZ__Top_Level__c"] = record["ZAVAZ__Parent__c"];
    return undefined;
  });
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  const press = await device.save(MACHINES, { Name: "Press" });
  const pump = await device.save(MACHINES, { Name: "Pump", ZAVAZ__Parent__c: press, ZAVAZ__Top_Level__c: press });
  await device.save(MACHINES, { Name: "Valve", ZAVAZ__Parent__c: pump, ZAVAZ__Top_Level__c: press });
  // Further syncs give a repeated correction the chance to show up as unsent work.
  for (let times = 0; times < 3; times++) await device.sync(steps());
  expect(device.read(UNSENT)).toEqual([]);
  device.stop();
  await org.stop();
});

it("leaves the parts of a machine where the office has them when it only gets another name", async () => {
  const org = await startOrg();
  const [whole, Id] = ["a0I000000000001EAA", "a0I000000000002EAA"];
  const lent = {
    ZAVAZ__Parent__c: whole,
    ZAVAZ__Top_Level__c: "a0I000000000004EAA",
    ZAVAZ__Site__c: "a0S000000000001EAA",
  };
  // The part keeps its parent but has another topmost machine and site. A rename of the parent is
  // no move, so this difference must stay.
  await (await Office.open(org)).change(MACHINES, { Id, ...lent });
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  device.set("IPAD018_SET016", "true");
  await device.save(MACHINES, { Id: whole, Name: "Press 2" });
  await device.sync(steps());
  // One sync is enough here: a part that was pulled back would leave an unsent change.
  expect(device.read(UNSENT)).toEqual([]);
  device.stop();
  await org.stop();
});

it("comes to rest where two technicians have put their machines into each other", async () => {
  const org = await startOrg();
  const [press, filler] = ["a0I000000000001EAA", "a0I000000000004EAA"];
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  const put = (Id: string, whole: string) => ({ Id, ZAVAZ__Parent__c: whole, ZAVAZ__Top_Level__c: whole });
  // The office puts the filler into the press and the device puts the press into the filler.
  // Together the links form a circle without a topmost machine, and following them must still end.
  await (await Office.open(org, USERNAME)).change(MACHINES, put(filler, press));
  await device.save(MACHINES, put(press, filler));
  for (let times = 0; times < 4; times++) await device.sync(steps());
  expect(device.read(UNSENT)).toEqual([]);
  device.stop();
  await org.stop();
});

it.each([
  ["", undefined],
  [", also after they could not be read", "AS isDisputed"],
])("brings parts back to their machine when its move is given up%s", async (_, refused) => {
  // Both sides rename the machine, so its move is caught up in a conflict. When that is decided
  // for the server, the parts that were moved along have to return as well.
  const org = await startOrg();
  const [whole, line] = ["a0I000000000001EAA", "a0I000000000004EAA"];
  const parts = ["a0I000000000002EAA", "a0I000000000003EAA"];
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  const links = `SELECT ZAVAZ__Top_Level__c, ZAVAZ__Site__c FROM ${MACHINES} WHERE Id IN ('${parts.join("', '")}')`;
  // Read before anything is saved, as the state to which device and org must return.
  const before = device.read(links);
  const moved = { ZAVAZ__Top_Level__c: line, ZAVAZ__Site__c: "a0S000000000001EAA" };
  await device.save(MACHINES, { Id: whole, Name: "Press", ZAVAZ__Parent__c: line, ...moved });
  for (const Id of parts) await device.save(MACHINES, { Id, ...moved });
  await (await Office.open(org)).change(MACHINES, { Id: whole, Name: "Press 2" });
  await device.sync(steps());
  device.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  // The refusal lasts only for the sync that gives up the move. The later ones have to make up for
  // it.
  device.device.refused = refused;
  await device.sync(steps());
  device.device.refused = undefined;
  for (let times = 0; times < 2; times++) await device.sync(steps());
  // The same query is put to the device and to the org, so both must agree with the state before
  // the move.
  expect([device.read(links), device.read(UNSENT)]).toEqual([before, []]);
  const office = await signIn(org);
  const { body } = await office.get<{ records: object[] }>(
    `/services/data/v60.0/query?${new URLSearchParams({ q: links })}`,
  );
  expect(body.records).toMatchObject(before);
  device.stop();
  await org.stop();
});

it("leaves a part the customer that was typed there when the same one is given up for its machine", async () => {
  const org = await startOrg();
  const [whole, pump, typed] = ["a0I000000000001EAA", "a0I000000000002EAA", "001000000000002AAA"];
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  // Machine and pump get the same customer, each typed in its own right. Equal values alone don't
  // show that the pump's came from its machine.
  for (const Id of [whole, pump]) await device.save(MACHINES, { Id, ZAVAZ__Company__c: typed });
  await (await Office.open(org)).change(MACHINES, { Id: whole, ZAVAZ__Company__c: "001000000000003AAA" });
  await device.sync(steps());
  device.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  for (let times = 0; times < 2; times++) await device.sync(steps());
  const office = await signIn(org);
  const [found] = await office.query(`SELECT ZAVAZ__Company__c FROM ${MACHINES} WHERE Id = '${pump}'`);
  // Giving up the machine's customer must not undo the pump's, which still has to reach the org.
  expect(found).toMatchObject({ ZAVAZ__Company__c: typed });
  device.stop();
  await org.stop();
});

it("leaves new parts as they are where technicians may make machines, but not change them", async () => {
  const { final } = readData<{ Technician: { final: string[] } }>("rights").Technician;
  // The rights are changed before the org starts. Other tests read the same list, so the entry is
  // removed again even if this test fails.
  final.push(MACHINES);
  onTestFinished(() => void final.pop());
  const org = await startOrg();
  const device = await WorkingDevice.start(org, "tablet", [MACHINES]);
  const press = await device.save(MACHINES, { Name: "Press" });
  // The pump names no topmost machine, which would normally be filled in by a later change. Here
  // technicians may not change machines, so neither unsent work nor a conflict may arise from it.
  await device.save(MACHINES, { Name: "Pump", ZAVAZ__Parent__c: press });
  for (let times = 0; times < 2; times++) await device.sync(steps());
  expect([...device.read(UNSENT), ...device.read("SELECT * FROM ClientSyncConflict")]).toEqual([]);
  device.stop();
  await org.stop();
});
