/** Cases in which a hasty change of the upload would lose work, duplicate it, or ask needless questions. */

import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { UpdateConflict } from "#modules/com.tarvonel.client.offline.sal.model/src/toolspagesoperations";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { CLOSED_FIELDS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/closed-fields";
import { CHANGED, CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { passSeconds } from "#org/crm/times";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import { signIn, type Visitor } from "#org/testing/visitor";
import { findConflicts } from "../sync-step/server-changes.ts";
import { SYNCS } from "../syncs.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import "../upload.ts";
import { OneCallSync } from "./one-call-sync.ts";
import { SyncPutUpdate } from "./put-update.ts";
import { Visits } from "./testing/visits.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

// The functions stay real but can be caught: one test below cuts the power at a particular call of
// findConflicts.
vi.mock(import("../sync-step/server-changes.ts"), { spy: true });

const KNOWN = "a0W000000000001EAA";
const FURTHER = "a0W000000000002EAA";
const MACHINE = "ZAVAZ__Installed_Product__c";
const COUNT = "ZAVAZ__Visit_Count__c";
const [CHECKLIST, SHEET, ANSWERS] = ["ZAVAZ__Checklist__c", "a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];

let org: Org;
let technician: Visitor;
let device: WorkingDevice;

// Each test gets an org and a device of its own, so switches, own code and stored rows don't leak
// into the next one. Afterwards the device stops before the org that it talks to.
beforeEach(async () => {
  org = await startOrg();
  technician = await signIn(org);
  device = await WorkingDevice.startAtNewOrg(org, "tablet", [MACHINE, CHECKLIST]);
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

const conflicts = () => device.read("SELECT Id, operation, error_type, override_flag FROM ClientSyncConflict");
/**
 * Covers the changes in both logs. UNION drops duplicates, so a record that stands in both appears
 * once.
 */
const unsent = () => device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSuccSyncLog");

/** Has somebody work while the upload is on its way to the org, or while its answer is on the way back. */
async function duringSync(
  work: () => Promise<unknown>,
  way: "there" | "back" = "back",
  request = "ONE_CALL_SYNC",
): Promise<void> {
  const { post } = device.device.technician;
  let working: Promise<unknown> | undefined;
  device.device.technician.post = async (path, body, headers) => {
    // The first request that names the wanted part starts the work, and ??= keeps later ones from
    // starting it again. Requests that come meanwhile wait for it, too.
    const begin = async () => {
      if (String(body).includes(`"${request}"`)) working ??= work();
      await working;
    };
    // On the way there, the org sees the work before the upload. On the way back, the org has
    // already handled the upload, but the device hasn't got the answer.
    if (way === "there") await begin();
    const answer = await post<never>(path, body, headers);
    if (way === "back") await begin();
    return answer;
  };
  await device.sync();
  device.device.technician.post = post;
}

/** Has somebody work when the sync has read what waits for upload, and is asking what others have done to it. */
async function asSyncBegins(work: () => Promise<unknown>): Promise<void> {
  // The first GET of the sync serves as the signal. What is saved during it comes too late for the
  // log entries that the sync has read, but before the upload is sent.
  const { get } = device.device.technician;
  let working: Promise<unknown> | undefined;
  device.device.technician.get = async <Body>(path: string) => {
    working ??= work();
    await working;
    return get<Body>(path);
  };
  await device.sync();
  // If the sync made no GET, the work would never have run and the test would prove nothing.
  expect(working).toBeDefined();
  device.device.technician.get = get;
}

/**
 * Answers all stored conflicts in the same way, as there is no condition.
 */
const decide = (decision: string) => device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}'`);

it.each([
  ["without troubling anybody about them", false],
  ["also where another application asks for one", true],
])("keeps the lines of a new order that waits for a machine, %s", async (_, isAskedFor) => {
  const machine = await device.save(MACHINE, { Name: "Pump", ZAVAZ__Company__c: CUSTOMER });
  device.device.run(insertInto("ClientSyncLogTransient", { Id: machine, ObjectName: MACHINE })); // it lacks a value
  const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Component__c: machine });
  const line = await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
  // Hands over a copy of the list of steps, so that the sync can't alter the shared one in SYNCS.
  const asked = [structuredClone([...SYNCS.INSERT_LOCAL_RECORDS!]), "INSERT_LOCAL_RECORDS"] as const;
  await (isAskedFor ? device.sync(...asked, { INSERT_RECORD_IDS: [line] }) : device.sync());
  // Only the machine, which lacks a value, is reported. The order that refers to it and the line
  // below that order stay in the log without a conflict of their own, and go up once the machine
  // is complete.
  expect(conflicts()).toMatchObject([{ Id: machine }]);
  expect(unsent()).toEqual(expect.arrayContaining([{ Id: order }, { Id: line }]));
  await device.save(MACHINE, { Id: machine, ZAVAZ__Serial_Lot_Number__c: "P-1" });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it.each([
  ["changed fields", "machine", MACHINE],
  ["whole records", "line", LINE],
])("sends an order after its lines with %s, also while somebody has a new %s in hand", async (sent, _, busy) => {
  device.set("IPAD018_SET016", String(sent === "changed fields"));
  // The counter goes down only for insertions of the busy object, because the conditions before it
  // are checked first. So the first such insertion is refused as locked, and a repetition gets
  // through.
  let timesBusy = 1;
  org.ownCode.push(({ object, record, before, crm }) => {
    if (object === busy && !before && timesBusy-- > 0) throw new Refusal(400, "UNABLE_TO_LOCK_ROW");
    if (object !== LINE || before) return undefined;
    const { ZAVAZ__Order_Status__c: status } = crm.find(record[ORDER])!;
    // Makes the order of sending visible: if the closed order arrived before its line, the line
    // would be refused.
    if (status === "Closed") throw new Refusal(400, "The order is completed");
    // The function returned here changes the street after the line has been taken. That value must
    // outlast the order, also where the order goes up as a whole with the device's older street.
    return () => void crm.update(KNOWN, { ZAVAZ__Street__c: "Harbour 7" });
  });
  const ZAVAZ__Component__c = await device.save(MACHINE, { Name: "Pump", ZAVAZ__Company__c: CUSTOMER });
  await device.save(LINE, { [ORDER]: KNOWN, ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Component__c }, KNOWN);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Order_Status__c: "Closed" });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  const [order] = await technician.query(
    `SELECT ZAVAZ__Order_Status__c, ZAVAZ__Street__c FROM ${ORDER} WHERE Id = '${KNOWN}'`,
  );
  expect(order).toMatchObject({ ZAVAZ__Order_Status__c: "Closed", ZAVAZ__Street__c: "Harbour 7" });
});

// Each case gets a line of the order that is going to be completed, and one of another order. The
// work is logged before the closing, and has to reach the org before it as well.
it.each<[string, (line: string, another: string) => Promise<unknown>]>([
  ["is new", () => device.save(LINE, { [ORDER]: KNOWN }, KNOWN)],
  ["is changed", (Id) => device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" }, KNOWN)],
  ["comes from another order", (_, Id) => device.save(LINE, { Id, [ORDER]: KNOWN }, KNOWN)],
  ["goes to another order", (Id) => device.save(LINE, { Id, [ORDER]: FURTHER }, FURTHER)],
  ["is deleted", (Id) => device.delete(Id, KNOWN)],
  ["is deleted on a page of its own", (Id) => device.delete(Id)],
])("completes an order after a line that %s, also while somebody has that in hand for long", async (_, work) => {
  device.set("IPAD018_SET016", "true");
  // The first two attempts on a line fail, so the closing has to wait longer than for a single
  // repetition. Two syncs have to be enough for everything.
  let timesBusy = 2;
  org.ownCode.push(({ object, record, before, crm }) => {
    if (object !== LINE) return undefined;
    if (timesBusy-- > 0) throw new Refusal(400, "UNABLE_TO_LOCK_ROW");
    // Looks at the order that the line belongs to now and at the one it belonged to before. A line
    // that moves away from a closed order is thus refused just like one that moves into it.
    const orders = [record[ORDER], before?.[ORDER]].map((id) => id && crm.find(id));
    if (orders.some((order) => order && order["ZAVAZ__Order_Status__c"] === "Closed"))
      throw new Refusal(400, "The order is completed");
    return undefined;
  });
  // Yields one line for each side of the comparison. The calls below rely on the order 0, 1:
  // lines[0] belongs to another order, and lines[1] to KNOWN.
  const lines = device.read<{ Id: string }>(
    `SELECT Id, max(${ORDER} = '${KNOWN}') FROM ${LINE} GROUP BY ${ORDER} = '${KNOWN}'`,
  );
  await work(lines[1]!.Id, lines[0]!.Id);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Order_Status__c: "Closed" });
  await device.sync();
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it("keeps what the office makes of an order when a line of it goes, also where the order goes up as a whole", async () => {
  device.set("IPAD018_SET016", "false");
  // A deletion arrives here as a record with IsDeleted set. Once the line is gone, the org itself
  // writes a new street into the order.
  org.ownCode.push(({ object, record, crm }) => {
    if (object !== LINE || !record["IsDeleted"]) return undefined;
    return () => void crm.update(KNOWN, { ZAVAZ__Street__c: "Harbour 7" });
  });
  await device.delete("a0L000000000001EAA", KNOWN);
  // Only the city was typed, but the whole order goes up with the street that the device knows.
  // Harbour 7 survives only if the sync takes account of what the deletion has set off.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.sync();
  const [order] = await technician.query(`SELECT ZAVAZ__City__c, ZAVAZ__Street__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  expect(order).toMatchObject({ ZAVAZ__City__c: "Oslo", ZAVAZ__Street__c: "Harbour 7" });
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it("sends an order as a whole though a line of it was deleted, and the office has hidden all lines since", async () => {
  device.set("IPAD018_SET016", "false");
  await device.delete("a0L000000000001EAA", KNOWN);
  // The device no longer knows the object of the deleted line, though the deletion may still be
  // logged. That must not hold up the order.
  device.device.run(`DELETE FROM SFObjectDescribe WHERE object_name = '${LINE}'`);
  await device.restart();
  await device.takeUp();
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.sync();
  const [order] = await technician.query(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  expect(order).toMatchObject({ ZAVAZ__City__c: "Oslo" });
});

it("completes an order after its lines also where the technician insists on what others have changed there", async () => {
  org.ownCode.push(({ object, record, before, crm }) => {
    // Only new lines matter here. A line that arrives after its order was closed is refused, so
    // the test fails if the order that was insisted on goes first.
    const order = object === LINE && !before && crm.find(record[ORDER]);
    if (order && order["ZAVAZ__Order_Status__c"] === "Closed") throw new Refusal(400, "The order is completed");
    return undefined;
  });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  // Leaves a conflict about the city, which is decided only after the lines and the closing have
  // been saved.
  await device.sync();
  const first = await device.save(LINE, { [ORDER]: KNOWN }, KNOWN);
  // The second line refers to the first by its local id, so the first has to get its server id
  // before this one can go up.
  await device.save(LINE, { [ORDER]: KNOWN, ZAVAZ__Work_Detail__c: first }, KNOWN);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Order_Status__c: "Closed" });
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  const [order] = await technician.query(
    `SELECT ZAVAZ__City__c, ZAVAZ__Order_Status__c FROM ${ORDER} WHERE Id = '${KNOWN}'`,
  );
  expect(order).toMatchObject({ ZAVAZ__City__c: "Oslo", ZAVAZ__Order_Status__c: "Closed" });
});

describe("where the org's own code goes on, in the technician's name, with what a colleague has just typed", () => {
  const typed = { ZAVAZ__City__c: "Oslo", ZAVAZ__Order_Status__c: "Closed" };
  const notes = async (Id: string) =>
    technician.query(`SELECT ZAVAZ__City__c, ZAVAZ__Order_Status__c FROM ${ORDER} WHERE Id = '${Id}'`);
  const colleagueTypes = async (Id: string) => (await Office.open(org)).change(ORDER, { Id, ZAVAZ__City__c: "Bergen" });

  beforeEach(() => device.set("IPAD018_SET016", "true"));

  it("asks about that, also where it is about another record", async () => {
    org.ownCode.push(({ object, record, crm }) => {
      // After the contact is saved, the org changes the order in the technician's name. The
      // order's last change thus seems to be the technician's own, although Bergen, which came
      // earlier, is a colleague's.
      if (object !== "Contact") return undefined;
      return () => void crm.update(KNOWN, { ZAVAZ__Street__c: String(record["LastName"]) });
    });
    const [contact] = device.read<{ Id: string }>("SELECT Id FROM Contact");
    await device.save("Contact", { Id: contact!.Id, LastName: "Berg" });
    await device.save(ORDER, { Id: KNOWN, ...typed });
    await colleagueTypes(KNOWN);
    await device.sync();
    expect([...(await notes(KNOWN)), ...conflicts()]).toMatchObject([{ ZAVAZ__City__c: "Bergen" }, { Id: KNOWN }]);
  });

  it("asks about that while an order waits for its lines, but not about the status that it gets for these", async () => {
    // Taking a line sets the status of its order. The technician has typed Closed there, so the
    // org's In Progress looks like a clash although their own line has caused it.
    org.ownCode.push(({ object, record, crm }) => {
      if (object !== LINE) return undefined;
      return () => void crm.update(String(record[ORDER]), { ZAVAZ__Order_Status__c: "In Progress" });
    });
    for (const order of [KNOWN, FURTHER]) {
      await device.save(LINE, { [ORDER]: order }, order);
      await device.save(ORDER, { Id: order, ...typed });
    }
    // The colleague changes only the first order, while the lines are on their way. That one needs
    // a question, and the second has to be closed without any.
    await duringSync(() => colleagueTypes(KNOWN), "there");
    expect([...(await notes(KNOWN)), ...conflicts()]).toMatchObject([{ ZAVAZ__City__c: "Bergen" }, { Id: KNOWN }]);
    expect(await notes(FURTHER)).toMatchObject([typed]);
  });
});

it("has nothing against a change that the office has taken where a later page of its answer brings a failure", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  // Keeps the real handler. It's called with the step as its this, first for the true answer and
  // then for an invented page that reports a failure.
  const { responseHandler: handle } = SyncPutUpdate.prototype;
  const handling = vi.spyOn(SyncPutUpdate.prototype, "responseHandler");
  handling.mockImplementationOnce(async function (this: SyncPutUpdate, page) {
    await handle.call(this, page);
    await handle.call(this, { success: false, message: "Too much at once" });
  });
  await device.sync();
  handling.mockRestore();
  // What the first page has confirmed is done with. The failure after it may neither bring the
  // change back into the log nor make a conflict of it.
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it.each(["known", "new"])("adds up the visits that two devices have counted for a %s order", async (kind) => {
  const visits = new Visits();
  const ZAVAZ__Street__c = "Harbour 7";
  const known = kind === "known" ? { Id: KNOWN } : { ZAVAZ__Company__c: CUSTOMER };
  const id = await device.save(ORDER, { ...known, ZAVAZ__Street__c, ZAVAZ__Visit_Count__c: 0 });
  // The visit is counted when the org has the order, but before the device hears of it. For a new
  // order that means it's still counted under the local id.
  await duringSync(() => visits.count(device, id, kind));
  const read = () =>
    technician.query(`SELECT Id, ZAVAZ__Visit_Count__c FROM ${ORDER} WHERE ZAVAZ__Street__c = '${ZAVAZ__Street__c}'`);
  const phone = await WorkingDevice.start(org, "phone");
  // The phone counts its visit on the order as the org has it, before the tablet has sent its own.
  await visits.count(phone, String((await read())[0]!["Id"]), kind);
  await phone.sync();
  phone.stop();
  await device.takeUp();
  await device.sync();
  // One visit from each device makes 2. If the later count simply replaced the earlier one, 1
  // would be left.
  expect([...(await read()), ...conflicts()]).toMatchObject([{ ZAVAZ__Visit_Count__c: 2 }]);
});

it("counts a visit once that is counted just as a new order goes up for the second time", async () => {
  const visits = new Visits();
  const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Harbour 7" });
  org.switches.mishaps = [{ kind: "trigger fails", on: "ONE_CALL_SYNC" }]; // nobody knows whether it has arrived
  await device.sync();
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" }); // the sync first asks about this one
  org.switches.mishaps = [{ kind: "broken", on: "TX_FETCH" }]; // and the device can't find out what the office has
  // The visit comes after the log was read and before the order goes up again. It could travel
  // with the repeated order and also remain as a later change, which would make 2 of it.
  await asSyncBegins(() => visits.count(device, Id, "new"));
  org.switches.mishaps = [];
  decide("CLIENT_OVERRIDE");
  for (const _ of [1, 2]) await device.sync();
  const count = await technician.query(`SELECT ${COUNT} FROM ${ORDER} WHERE ZAVAZ__Street__c = 'Harbour 7'`);
  expect([...count, ...conflicts()]).toMatchObject([{ [COUNT]: 1 }]);
});

it("shows the technician's own answer where a colleague's comes in between two of theirs", async () => {
  const answers = (given: object) => ({ Id: SHEET, [ANSWERS]: JSON.stringify(given) });
  device.device.run(insertInto<string>(CHECKLIST, answers({})));
  await device.save(CHECKLIST, answers({ Q1: "Yes" }));
  await (await Office.open(org)).change(CHECKLIST, answers({ Q5: "Theirs" }));
  // All answers share one field. The colleague's text for Q5 reached the org between the
  // technician's two saves, and the sync that brings it down must not put it over the newer "Mine"
  // on the device.
  await asSyncBegins(() => device.save(CHECKLIST, answers({ Q1: "Yes", Q5: "Mine" })));
  const [sheet] = device.read<Record<string, string>>(`SELECT ${ANSWERS} FROM ${CHECKLIST} WHERE Id = '${SHEET}'`);
  expect(JSON.parse(sheet![ANSWERS]!)).toMatchObject({ Q1: "Yes", Q5: "Mine" });
});

it("asks nothing when a number of a new order is corrected after the power went with the answer", async () => {
  const total = "ZAVAZ__Estimated_Total__c";
  const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Harbour 7", [total]: 11 });
  await device.save(ORDER, { Id, [total]: 12 });
  const { post } = device.device.technician;
  const sending = new Promise<void>((arrive) => {
    device.device.technician.post = async (path, body, headers) => {
      const answer = await post<never>(path, body, headers);
      // The org has answered by now, but the device gets no further requests. So the org holds the
      // total of 12 while the device still takes the order for unsent.
      device.device.requestsLeft = 0;
      arrive();
      return answer;
    };
  });
  void device.sync();
  await sending;
  device.device.technician.post = post;
  await device.restart();
  await device.takeUp();
  // The change from 12 to 13 is the technician's own next step. Even though the order is sent
  // again, the 12 at the org must not pass for somebody else's number.
  await device.save(ORDER, { Id, [total]: 13 });
  await device.sync();
  const orders = await technician.query(`SELECT ${total} FROM ${ORDER} WHERE ZAVAZ__Street__c = 'Harbour 7'`);
  expect([...orders, ...conflicts(), ...unsent()]).toMatchObject([{ [total]: 13 }]);
});

it("asks where the office types the same while a corrected change goes up: nobody has insisted on that", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo", ZAVAZ__Company__c: "" });
  await device.sync(); // no order goes without a customer
  // Completes what the org has refused. The stored refusal has been answered by a correction and
  // not by a decision to insist, so it gives no right to overwrite Bergen.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Company__c: CUSTOMER });
  const colleague = await Office.open(org);
  await duringSync(() => colleague.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" }), "there");
  const [order] = await technician.query(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  expect([order, ...conflicts()]).toMatchObject([{ ZAVAZ__City__c: "Bergen" }, { error_type: "conflict" }]);
});

it.each([
  ["all of it, whole records go up", "false", {}],
  ["all of it, changed fields go up", "true", {}],
  ["a part", "true", { ZAVAZ__Visit_Note__c: "Use the gate" }],
])("asks nothing where a colleague changes what was typed back after a refusal: %s", async (_, isMerging, left) => {
  device.set("IPAD018_SET016", isMerging);
  // Remembers the city before the change, so that it can be typed back exactly.
  const [before] = device.read<{ ZAVAZ__City__c: string }>(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo", ZAVAZ__Company__c: "", ...left });
  await device.sync(); // no order goes without a customer
  // The city is again what it was before, so nothing of the technician's is left in that field.
  // Only the company, and in the last case the note, still differ from the refused attempt.
  await device.save(ORDER, { Id: KNOWN, ...before, ZAVAZ__Company__c: CUSTOMER });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  await device.sync();
  const select = `SELECT ZAVAZ__City__c, ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE Id = '${KNOWN}'`;
  // Reads both sides, because the colleague's Bergen has to stand at the org and also come down to
  // the device.
  const both = [...device.read(select), ...(await technician.query(select))];
  const merged = { ZAVAZ__City__c: "Bergen", ...left };
  expect([both, ...conflicts(), ...unsent()]).toMatchObject([[merged, merged]]);
});

/** Opens a page over the order. Returns a function that saves a field on it. */
async function openPage(): Promise<(field: string, value: string) => Promise<void>> {
  // All saves of a test go through this one page, as on a screen that stays open. What syncs fetch
  // in the meantime may be missing from it.
  const page = await Data.getRecord({ Id: KNOWN });
  return async (field, value) => {
    page.setValue(field, value);
    const { change } = await page.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  };
}

it("asks about a colleague's word that came while the power was gone, when the technician goes on with the page", async () => {
  device.set("IPAD018_SET016", "true");
  const save = await openPage();
  await save("City", "Oslo");
  // After the restart no page is open, and this draft is what still shows that somebody is working
  // on the order. noteHeldBefore searches the drafts for the ids of logged records, so the id has
  // to occur in the stored text.
  new Draft(() => `PAGE_INPUT.${KNOWN}.WO_EDIT`).writeAtOnce({ records: { [KNOWN]: "Use the" } });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
  await device.restart();
  await device.takeUp();
  await device.sync();
  // The earlier sync has sent the city and met the colleague's note. The page has never shown
  // "Ring twice", so its own note must lead to a question instead of replacing it.
  await save("Visit_Note", "Use the gate");
  await device.sync();
  const [order] = await technician.query(`SELECT ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  expect([order, ...conflicts()]).toMatchObject([{ ZAVAZ__Visit_Note__c: "Ring twice" }, { error_type: "conflict" }]);
});

it.each(["insists on", "corrects"])(
  "asks before an open page replaces a colleague's words, also where the technician %s something else in the record",
  async (what) => {
    device.set("IPAD018_SET016", "true");
    const save = await openPage();
    const colleague = await Office.open(org);
    if (what === "corrects")
      await save("Company", ""); // no order goes without a customer
    else await save("City", "Oslo");
    await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Ring twice" });
    await device.sync();
    // The conflict is about the company that was emptied in one case, and about the city in the
    // other. Neither says anything about the note, which the colleague changed at the same time.
    expect(conflicts()).toHaveLength(1);
    if (what === "insists on") decide("CLIENT_OVERRIDE");
    // The city was insisted on, or the company is corrected below, and this note goes up along
    // with that. Only the other field has been settled, so the note needs a question of its own.
    await save("Visit_Note", "Use the gate");
    if (what === "corrects") await save("Company", CUSTOMER);
    await device.sync();
    const [order] = await technician.query(`SELECT ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
    expect([order, ...conflicts()]).toMatchObject([{ ZAVAZ__Visit_Note__c: "Ring twice" }, { error_type: "conflict" }]);
  },
);

it("still tells what the office no longer takes when others change the record, too", async () => {
  device.set("IPAD018_SET016", "true");
  // Tells the device that the city can't be written, listed under the first three characters of
  // the order's id. "Oslo" therefore can't go up, and the technician has to be told so.
  const fields = { a0W: [{ name: "ZAVAZ__City__c", label: "City", type: "string", updateable: false }] };
  device.device.run(insertInto("ClientCache", { key: CLOSED_FIELDS, value: JSON.stringify({ fields, unsent: {} }) }));
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo", ZAVAZ__Visit_Note__c: "Use the gate" });
  await device.sync();
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
  await device.sync();
  // The clash about the note must not push out the message about the city, so a single conflict
  // carries both texts.
  expect(device.read("SELECT error_type, error_message FROM ClientSyncConflict")).toEqual([
    { error_type: "conflict", error_message: `${CHANGED}; ${CLOSED} City "Oslo"` },
  ]);
});

it("holds a line back that goes to a new order while a sync has only begun", async () => {
  const Id = "a0L000000000001EAA";
  const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Harbour 7" };
  await device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" });
  // The inner save runs first and yields the local id of the new order, to which the line then
  // goes. The sync has read only the line's earlier change, and knows nothing of the order yet.
  await asSyncBegins(async () => device.save(LINE, { Id, [ORDER]: await device.save(ORDER, values) }));
  // The line can't go up with an id that the org doesn't know. It has to wait quietly for the next
  // sync, which sends the order as well.
  expect(conflicts()).toEqual([]);
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  const [line] = await technician.query(
    `SELECT ZAVAZ__Service_Order__r.ZAVAZ__Street__c FROM ${LINE} WHERE Id = '${Id}'`,
  );
  expect(line).toMatchObject({ ZAVAZ__Service_Order__r: { ZAVAZ__Street__c: "Harbour 7" } });
});

it("asks nothing about what is emptied in a new order as a sync begins, and filled again before its answer comes", async () => {
  device.set("IPAD018_SET016", "true");
  const isIt = "ZAVAZ__Street__c = 'Harbour 7'";
  const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Oslo", ZAVAZ__Street__c: "Harbour 7" };
  const Id = await device.save(ORDER, values);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" }); // the sync first asks about this one
  const { post } = device.device.technician;
  // Looks at the org after each answer and acts as soon as the new order exists there. The note
  // that it writes then stops it from acting a second time.
  device.device.technician.post = async <Body>(...request: Parameters<typeof post>) => {
    const answer = await post<Body>(...request);
    const [order] = await technician.query(`SELECT Id, ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE ${isIt}`);
    if (!order || order["ZAVAZ__Visit_Note__c"]) return answer;
    await (await Office.open(org)).change(ORDER, { Id: order["Id"]!, ZAVAZ__Visit_Note__c: "Ring twice" });
    await device.save(ORDER, { Id, ZAVAZ__City__c: "Bergen" });
    return answer;
  };
  // The city goes from Oslo to empty while the sync begins, and to Bergen before the answer is
  // handled. Whichever of the first two the org has received, it comes from the technician and is
  // no reason to ask.
  await asSyncBegins(() => device.save(ORDER, { Id, ZAVAZ__City__c: "" }));
  await device.sync();
  const there = await technician.query(`SELECT ZAVAZ__City__c, ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE ${isIt}`);
  expect(there).toMatchObject([{ ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Ring twice" }]);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

describe("a word that comes when a sync has begun", () => {
  const line = "a0L000000000001EAA";
  let isRefusing: boolean;

  beforeEach(() => {
    device.set("IPAD018_SET016", "true");
    isRefusing = true;
    org.ownCode.push(({ object, record, before }) => {
      // A record without a former state is being inserted, and one with IsDeleted is being
      // deleted. Both are refused until deciding lifts the ban. Plain changes pass, so the syncs
      // have something else to ask about.
      if (isRefusing && [ORDER, LINE].includes(object) && (!before || record["IsDeleted"]))
        throw new Refusal(400, "Not today");
      return undefined;
    });
  });

  /** Decides in the list of refusals, as it was before the sync. */
  function deciding(action: "CLIENT_DELETE" | "SERVER_OVERRIDE"): () => Promise<unknown> {
    // The conflict is read now, but handed over only when the returned function runs, just as a
    // list on the screen may be older than the sync. With the ban lifted, the org would take the
    // record, so only the decision can stop it.
    const [record] = device.read<{ local_id: number; Id: string }>("SELECT * FROM ClientSyncConflict");
    isRefusing = false;
    return async () => ask(UpdateConflict, { action, record: record! });
  }

  it("counts where they give a new order up, or let a deleted line stay", async () => {
    const ZAVAZ__Street__c = "Harbour 7";
    const isIt = `FROM ${ORDER} WHERE ZAVAZ__Street__c = '${ZAVAZ__Street__c}'`;
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c });
    await device.sync();
    const giveUp = deciding("CLIENT_DELETE");
    await device.save(ORDER, { Id: FURTHER, ZAVAZ__City__c: "Oslo" }); // the sync first asks about this one
    await asSyncBegins(async () => expect(await giveUp()).toBe(true));
    await device.sync();
    // The order has to be gone on both sides: it may not slip through to the org just because the
    // sync had read the log before it was given up.
    expect([...(await technician.query(`SELECT Id ${isIt}`)), ...device.read(`SELECT Id ${isIt}`)]).toEqual([]);

    isRefusing = true;
    await device.delete(line, KNOWN);
    await device.sync();
    const keep = deciding("SERVER_OVERRIDE");
    await device.save(ORDER, { Id: FURTHER, ZAVAZ__City__c: "Moss" });
    // The deletion was read by the sync, but hasn't been sent. Letting the line stay therefore
    // still works, and the answer is true.
    await asSyncBegins(async () => expect(await keep()).toBe(true));
    await device.sync();
    expect(await technician.query(`SELECT Id FROM ${LINE} WHERE Id = '${line}'`)).toHaveLength(1);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  it("isn't taken for given where a deletion is on its way already", async () => {
    await device.delete(line, KNOWN);
    await device.sync();
    const keep = deciding("SERVER_OVERRIDE");
    // Here the request is already leaving when the decision comes, so the line can't be kept any
    // more. The answer null shows that the decision wasn't accepted.
    await duringSync(async () => expect(await keep()).toBe(null), "there");
  });

  it("counts where they have insisted before, and now take what the office has", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    passSeconds();
    await device.sync();
    passSeconds();
    decide("CLIENT_OVERRIDE");
    // Reads the conflict after the override has been set, so the list shows a record on which the
    // technician has insisted. The later decision has to take that back.
    const giveIn = deciding("SERVER_OVERRIDE");
    const { getRequest } = OneCallSync.prototype;
    // at this moment their decision has been read, but the request isn't built yet
    vi.spyOn(OneCallSync.prototype, "getRequest").mockImplementationOnce(async function (this: OneCallSync, time) {
      expect(await giveIn()).toBe(true);
      return getRequest.call(this, time);
    });
    await device.sync();
    await device.sync();
    const [order] = await technician.query(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${KNOWN}'`);
    expect([order, ...conflicts(), ...unsent()]).toMatchObject([{ ZAVAZ__City__c: "Bergen" }]);
  });
});

const valueAtOrg = async (object: string, Id: string, field: string) =>
  (await technician.query<Record<string, unknown>>(`SELECT ${field} FROM ${object} WHERE Id = '${Id}'`))[0]![field];
/**
 * An order on which nobody has counted a visit may have no value at the org, and is taken as 0.
 */
const countAtOrg = async () => Number((await valueAtOrg(ORDER, KNOWN, COUNT)) ?? 0);

// With a first count of 0, the lost visit makes 1 at the org, two more make 3 on the device, and
// the colleague raises the org's 1 to 2. Together that is 4. Where a city got lost instead, only
// the two visits and the colleague's one remain, which makes 3.
it.each([
  { lost: "a visit", counted: 4 },
  { lost: "a city", counted: 3 },
])("adds up the visits of two people after the answer about $lost got lost", async ({ lost, counted }) => {
  const [visits, first] = [new Visits(), await countAtOrg()];
  if (lost === "a city") await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  else await visits.count(device, KNOWN, "");
  // The device falls silent with the request that has this in it, so the update can arrive while
  // its answer isn't used. The poll below waits for that moment.
  device.device.lastWords = "PUT_UPDATE";
  void device.sync();
  await expect.poll(() => device.device.requestsLeft).toBeLessThanOrEqual(0);
  await device.restart();
  await device.takeUp();
  for (let visit = 0; visit < 2; visit++) await visits.count(device, KNOWN, "");
  // The office writes a finished number, one more than it sees, and not an increase. The device
  // has to add just those visits that the org hasn't received.
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, [COUNT]: (await countAtOrg()) + 1 });
  await device.sync();
  await device.sync();
  expect([await countAtOrg(), ...conflicts(), ...unsent()]).toEqual([first + counted]);
});

it.each([
  { when: "before a sync", isSyncing: false },
  { when: "just as a sync begins", isSyncing: true },
])("counts a visit once, $when, though the answer gets lost and the office refuses the repetition", async (example) => {
  device.set("IPAD018_SET016", "false"); // whole records go up
  const [visits, first] = [new Visits(), await countAtOrg()];
  const count = () => visits.count(device, KNOWN, "");
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC", times: 1 });
  let sendings = 0;
  org.ownCode.push(({ object }) => {
    // The first sending is stored, though its answer gets lost. The second is the repetition, and
    // the refusal of it must not suggest that the first has failed as well.
    if (object === ORDER && ++sendings === 2) throw new Refusal(400, "UNABLE_TO_LOCK_ROW");
    return undefined;
  });
  if (!example.isSyncing) await count();
  // In the first case the visit was counted before, and nothing happens at this point. In the
  // second it comes when the log has been read, so it may miss the first sending.
  await asSyncBegins(async () => example.isSyncing && count());
  await device.sync();
  expect([await countAtOrg(), ...conflicts(), ...unsent()]).toEqual([first + 1]);
});

it("counts a visit once though the answer gets lost and the office's own code stumbles over the repetition", async () => {
  const [visits, first] = [new Visits(), await countAtOrg()];
  await visits.count(device, KNOWN, "");
  org.switches.mishaps = [
    { kind: "answer lost", on: "ONE_CALL_SYNC", times: 1 },
    { kind: "trigger fails", on: "ONE_CALL_SYNC", times: 2 }, // once with the rest, and once alone
  ];
  await device.sync();
  // The org took the visit at the first attempt, and the failures after it concern repetitions
  // only. Insisting must not add the visit a second time.
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect([await countAtOrg(), ...conflicts(), ...unsent()]).toEqual([first + 1]);
});

it.each<{ isMerging: boolean; when: ["there" | "back", string] }>([
  { isMerging: true, when: ["back", "TX_FETCH"] }, // others' earlier changes have just arrived
  { isMerging: true, when: ["there", "ONE_CALL_SYNC"] },
  { isMerging: false, when: ["there", "ONE_CALL_SYNC"] },
])(
  "leaves alone what a colleague answers just as the technician insists on another answer: %o",
  async ({ isMerging, when }) => {
    device.set("IPAD018_SET016", String(isMerging));
    const answers = (given: object) => ({ Id: SHEET, [ANSWERS]: JSON.stringify(given) });
    const colleague = await Office.open(org);
    await colleague.change(CHECKLIST, answers({}));
    device.device.run(insertInto<string>(CHECKLIST, answers({})));
    await device.save(CHECKLIST, answers({ Q5: "Mine" }));
    // The colleague gives another answer to Q5, which makes the conflict, and also the first
    // answer to Q6.
    await colleague.change(CHECKLIST, answers({ Q5: "Theirs", Q6: "First" }));
    await device.sync();
    decide("CLIENT_OVERRIDE");
    const goOn = () => colleague.change(CHECKLIST, answers({ Q5: "Theirs", Q6: "Second" }));
    // The technician has insisted on Q5 only, but all answers share one field. If the text were
    // sent as it was known before, it would carry Q6 as "First" and wipe out "Second".
    await duringSync(goOn, ...when);
    const there = JSON.parse(String(await valueAtOrg(CHECKLIST, SHEET, ANSWERS)));
    expect([there, ...conflicts(), ...unsent()]).toEqual([{ Q5: "Mine", Q6: "Second" }]);
  },
);

it("keeps a colleague's answer that had come down, but wasn't merged yet, when the power went", async () => {
  device.set("IPAD018_SET016", "true");
  const answers = (given: object) => ({ Id: SHEET, [ANSWERS]: JSON.stringify(given) });
  await (await Office.open(org)).change(CHECKLIST, answers({ Q6: "Theirs" }));
  passSeconds();
  await device.sync(); // from now on the server assumes that the device knows everything
  device.device.run(`DELETE FROM ${CHECKLIST}`);
  // Puts back an empty sheet with an old date, so that the device lacks an answer which the server
  // believes it has. The server won't send Q6 again by itself.
  device.device.run(insertInto<string>(CHECKLIST, { ...answers({}), LastModifiedDate: "2026-01-05 08:00:00" }));
  await device.save(CHECKLIST, answers({ Q5: "Mine" }));
  await new Promise<void>((isStored) => {
    // The power goes when the others' changes have been fetched and are about to be compared. The
    // empty list ends the step without a finding, and what it fetched hasn't been merged into the
    // sheet.
    atNextCall(findConflicts, "SyncFetchUntoldChanges", async () => {
      device.device.requestsLeft = 0;
      isStored();
      return [];
    });
    void device.sync();
  });
  await device.restart();
  await device.takeUp();
  await device.sync();
  // The sheet goes up after the restart with both answers. If the device had forgotten what it had
  // fetched, it would send Q5 alone and delete the colleague's Q6.
  expect(JSON.parse(String(await valueAtOrg(CHECKLIST, SHEET, ANSWERS)))).toEqual({ Q5: "Mine", Q6: "Theirs" });
});

describe.each([true, false])(
  "where the technician insists on what they have typed, merging fields: %s",
  (isMerging) => {
    const colleagueTypes = async (city: string) =>
      (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: city });

    beforeEach(async () => {
      device.set("IPAD018_SET016", String(isMerging));
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
      await colleagueTypes("Bergen");
      await device.sync();
      decide("CLIENT_OVERRIDE");
    });

    it("asks anew where a colleague types on just as that goes up", async () => {
      // The technician has insisted against Bergen, and has never seen Moss. The old decision
      // doesn't cover it, so the conflict comes back with an empty flag.
      await duringSync(() => colleagueTypes("Moss"), "there");
      expect([await valueAtOrg(ORDER, KNOWN, "ZAVAZ__City__c"), ...conflicts()]).toMatchObject([
        "Moss",
        { error_type: "conflict", override_flag: "" },
      ]);
    });

    it("doesn't ask again where the connection fails", async () => {
      // The request is cut off once, and a single sync has to cope with that. The decision stays
      // valid, because nobody has typed anything in between.
      org.switches.mishaps.push({ kind: "cut", on: "ONE_CALL_SYNC", times: 1 });
      await device.sync();
      expect([await valueAtOrg(ORDER, KNOWN, "ZAVAZ__City__c"), ...conflicts(), ...unsent()]).toEqual(["Oslo"]);
    });
  },
);

it("asks nothing where a colleague answers one question before a sync, and another between its passes", async () => {
  device.set("IPAD018_SET016", "false"); // whole records go up
  const answers = async () => JSON.parse(String((await valueAtOrg(CHECKLIST, SHEET, ANSWERS)) || "{}"));
  device.device.run(insertInto<string>(CHECKLIST, { Id: SHEET, [ANSWERS]: JSON.stringify(await answers()) }));
  const colleague = await Office.open(org);
  // Reads the org's answers first and adds one, since the field is replaced as a whole. Without
  // that, the colleague would wipe out the earlier answers.
  const answer = async (question: string) =>
    colleague.change(CHECKLIST, {
      Id: SHEET,
      [ANSWERS]: JSON.stringify({ ...(await answers()), [question]: "Theirs" }),
    });
  await device.save(CHECKLIST, { Id: SHEET, [ANSWERS]: JSON.stringify({ ...(await answers()), Q5: "Mine" }) });
  await answer("Q6");
  const { get } = device.device.technician;
  let passes = 0;
  device.device.technician.get = async <Body>(path: string) => {
    // looks for others' changes of the records that go up
    const isLooking = path.includes("LastModifiedDate") && path.includes(SHEET);
    // The first look finds Q6, and Q8 is typed just before the second look. It must count as a
    // further addition of the colleague's, though others' changes have been dealt with once
    // already.
    if (isLooking && ++passes === 2) await answer("Q8");
    return get<Body>(path);
  };
  await device.sync();
  device.device.technician.get = get;
  // Proves that the sync has looked twice. With a single look, Q8 would never have been typed, and
  // the test would miss its case.
  expect(passes).toBe(2);
  await device.sync();
  expect(conflicts()).toEqual([]);
  expect(await answers()).toMatchObject({ Q5: "Mine", Q6: "Theirs", Q8: "Theirs" });
});

it("leaves others' changes alone on a page of which a copy was stored as a new record", async () => {
  // The spread makes a plain copy with the values that the page was opened with. It is used twice
  // below, first without its id and then with it.
  const page = { ...(await Data.getRecord({ Id: KNOWN })) };
  await Data.writeRecord({ data: { ...page, Id: undefined }, type: ORDER });
  // Changes the stored row behind the page's back, as a download would. The page still has the
  // older note.
  device.device.run(`UPDATE ${ORDER} SET ZAVAZ__Visit_Note__c = 'Theirs' WHERE Id = '${KNOWN}'`);
  const { change } = await Data.writeRecord({ data: { ...page, ZAVAZ__City__c: "Oslo" }, type: ORDER });
  // Only the typed city may be logged beside the id. If the page had lost track of its original
  // values when the copy was stored, the old note would count as a change and replace "Theirs".
  expect(change!.newValues).toEqual({ Id: KNOWN, ZAVAZ__City__c: "Oslo" });
});
