/*
 * Runs whole syncs of a device against an org started for the purpose, and checks when the web
 * service calls waiting in DpxWebServiceActionsLog are made, repeated or given up. The usual
 * course is to save a record on the device, log an action for it, sync, and then compare the calls
 * the org has counted with what is left on the device. ClientSyncLog shows the changes that still
 * wait for upload, ClientSyncConflict the questions put to the technician. Trouble comes in
 * through the org's switches or through a wrapped post, which lets something happen in the middle
 * of a request. Org and device are set up anew for each test, so nothing carries over between
 * them.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/delivery-data";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { noteComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { Rights } from "#org/crm/rights";
import { type Org, startOrg } from "#org/org";
import { UPLOAD } from "../syncs.ts";
import { Office } from "../testing/office.ts";
import { USERNAME } from "../testing/sync-device.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";
import "../upload.ts";

/**
 * An order that a fresh device already has, with at least one line. A save that names this Id is
 * an update, while a save without an Id makes a new record and returns the id the device gave it.
 */
const KNOWN = "a0W000000000001EAA";

let org: Org;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.startAtNewOrg(org);
  // The process that logAction names in the actions it writes.
  device.device.run(insertInto("SFProcess", { process_id: "P1", process_unique_id: "P1" }));
  letTransactionsBeRead();
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

/** Stands in for the module that reads transactions, since that one builds on this one. */
function letTransactionsBeRead(): void {
  // An empty page is enough here: what counts is whether a process has a layout, not what is on
  // it.
  const layout = {
    page: { header: { hdrLayoutId: "H", headerLayout: {} }, details: [] },
    response: { dpxProcessType: "VIEW RECORD", stringMap: [] },
  };
  // The keys are the class names under which the operations get registered. The process id REMOVED
  // gets an error in place of a layout, which the test about a removed process uses.
  const answers = {
    GetPageLayout: (_: string, processId: string) => (processId === "REMOVED" ? { error: "There is none" } : layout),
    GetPageData: (Id: string) => new DPXDeliveryData({ pageDataSet: { sobjectinfo: { Id } } }),
  };
  const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
  for (const [name, answer] of Object.entries(answers)) {
    // Each turn of the loop makes its own class, which keeps hold of that turn's answer. The
    // responder is called before performAsync returns, so nothing has to be awaited.
    const operation = class {
      performAsync(
        request: Record<"recordId" | "processId", string>,
        responder: { result(data: unknown): void },
      ): void {
        responder.result(answer(request.recordId, request.processId));
      }
    };
    operations.Class(name, operation);
  }
}

/**
 * Writes the action straight into the log, apart from any save, so a test can pair events and
 * records freely. The event says at which point of the upload the call is due. The time is the
 * same for each row; a test that needs another one, or another process, changes the row by SQL
 * afterwards.
 */
function logAction(Id: string, event_type: Row<"DpxWebServiceActionsLog">["event_type"], method_name: string): void {
  const action = { Id, event_type, method_name, dpx_process_id: "P1", action_time: "1", sync_type: "" } as const;
  device.device.run(insertInto("DpxWebServiceActionsLog", action));
}

/**
 * Reads the table anew at each call. A row leaves it when its call has succeeded or the action has
 * been given up, so an empty list means that nothing is owed any more.
 */
const waiting = () => device.read("SELECT Id FROM DpxWebServiceActionsLog");

it("are called for a new record when it has its id, and before the updates leave", async () => {
  const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hammerfest" });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(order, "After Save/Insert", "Register.order");
  logAction(KNOWN, "Before Save/Update", "Prepare.order");
  logAction(KNOWN, "After Save/Update", "Bill.order");
  expect(await device.sync()).toBe(true);
  const classes = org.webServiceCalls.map(({ service }) => service.split(".")[0]);
  // The calls for the new record and those before updates may come in either order, so the first
  // two are sorted. Bill.order is due after the update and has to be last: Register, Prepare, Bill
  // passes, Register, Bill, Prepare does not.
  expect([...classes.slice(0, 2).sort(), ...classes.slice(2)]).toEqual(["Prepare", "Register", "Bill"]);
  expect([...waiting(), ...device.read("SELECT Id FROM ClientSyncLog")]).toEqual([]);
});

it.each(["broken", "foreign network"] as const)("hold the updates back while the answer is: %s", async (kind) => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, "Before Save/Update", "Prepare.order");
  // Strikes the web service calls alone and stays in force until the list is emptied, so the
  // records themselves could go up if nothing held them back.
  org.switches.mishaps.push({ kind, on: "/Soap/class/" });
  expect(await device.sync()).toBe(false);
  // The update is still here because the call that must precede it has had no usable answer.
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([{ Id: KNOWN }]);
  org.switches.mishaps.length = 0;
  expect(await device.sync()).toBe(true);
  expect([...waiting(), ...device.read("SELECT Id FROM ClientSyncLog")]).toEqual([]);
});

it.each([true, false])(
  "let the technician decide where the service refuses a record, and hold up no other: beside a new one %o",
  async (isBesideNew) => {
    const [before, after, other] = [KNOWN, "a0W000000000002EAA", "a0W000000000003EAA"];
    for (const Id of [before, after, other]) await device.save(ORDER, { Id, ZAVAZ__City__c: "Vadsø" });
    logAction(before, "Before Save/Update", "DemoService.Refuse");
    logAction(after, "After Save/Update", "DemoService.Refuse");
    if (isBesideNew) await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER });
    const refused = () => device.read("SELECT Id, error_message AS text FROM ClientSyncConflict ORDER BY Id");
    // The second round shows that a refusal is remembered: the same two questions stand, and the
    // count of calls stays at two instead of growing to four.
    for (const _ of ["refused", "not asked again"]) {
      expect(await device.sync()).toBe(true);
      expect(refused()).toEqual([before, after].map((Id) => ({ Id, text: "Billing is closed." })));
      // Just the order refused before its update is held back. The one refused afterwards had
      // already gone up, and the third has no action at all.
      expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([{ Id: before }]);
      expect(org.webServiceCalls).toHaveLength(2);
    }
    // From here on the service accepts, and the technician insists on both records. One more sync
    // then has to clear the questions, the actions and the update that was held back.
    device.device.run("UPDATE DpxWebServiceActionsLog SET method_name = 'Bill.order'");
    device.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
    expect(await device.sync()).toBe(true);
    expect([...refused(), ...waiting(), ...device.read("SELECT Id FROM ClientSyncLog")]).toEqual([]);
  },
);

it.each(["FROM DpxWebServiceActionsLog", "SELECT Id FROM ClientSyncConflict WHERE NOT"])(
  "are neither passed over nor made too early where the device cannot read %s",
  async (refused) => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
    logAction(KNOWN, "Before Save/Update", "DemoService.Refuse");
    // The parameter is a piece of the SQL that the device is to fail on.
    device.device.refused = refused;
    expect(await device.sync()).toBe(false);
    // A failed read must not pass for an empty result: the sync reports failure, makes no call and
    // keeps the update, so a later run can still do both in the right order.
    expect([org.webServiceCalls, device.read("SELECT Id FROM ClientSyncLog")]).toEqual([[], [{ Id: KNOWN }]]);
  },
);

it("are made up for by the next sync, also if another one ended just when they were asked for", async () => {
  const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hammerfest" });
  logAction(order, "After Save/Insert", "Register.order");
  org.switches.mishaps.push({ kind: "broken", on: "/Soap/class/" });
  expect(await device.sync()).toBe(false);
  org.switches.mishaps.length = 0;
  // Puts the waiting action into the state that the title speaks of; the next sync has to find it
  // all the same.
  device.device.run("UPDATE DpxWebServiceActionsLog SET sync_type = 'successive'");
  expect(await device.sync()).toBe(true);
  expect(waiting()).toEqual([]);
});

it("are made for a new record also where the technician gives up what they have changed in it since", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, "After Save/Insert", "Register.order");
  logAction(KNOWN, "After Save/Update", "Bill.order");
  // The technician's answer is there before the first sync, so the update is dropped without going
  // up.
  const givenUp = { Id: KNOWN, operation: "update", error_type: "error", override_flag: "SERVER_OVERRIDE" } as const;
  device.device.run(insertInto("ClientSyncConflict", givenUp));
  expect(await device.sync()).toBe(true);
  // The call for the insert is still owed, since the record itself exists in the org. Bill.order
  // belonged to the update that was given up and goes without being made.
  expect(org.webServiceCalls.map(({ service }) => service)).toEqual(["Register.order"]);
  expect(waiting()).toEqual([]);
});

it.each([
  { event: "After Save/Insert", isHidden: false },
  { event: "After Save/Update", isHidden: true }, // the technician has handed the order over
] as const)("end once the technician has given up what the service refuses: %o", async ({ event, isHidden }) => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, event, "DemoService.Refuse");
  await device.sync();
  // A spy without a return value of its own passes calls on to the real method, so the visible
  // case runs unchanged. In the hidden case the order is out of the technician's sight during the
  // second sync only, after the refusal has been noted.
  const sees = vi.spyOn(Rights.prototype, "viewOf");
  if (isHidden) sees.mockReturnValue(({ Id }) => Id !== KNOWN);
  device.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  await device.sync();
  sees.mockRestore();
  // The one call is that of the first sync. The second makes none, and clears both the action and
  // the question.
  expect([org.webServiceCalls.length, waiting(), device.read("SELECT Id FROM ClientSyncConflict")]).toEqual([
    1,
    [],
    [],
  ]);
});

it("are made up for after an update that the technician has insisted on: it left without them", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, "Before Save/Update", "Prepare.order");
  // An answer that is already given lets the update leave without waiting for Prepare.order. The
  // call is then made up for within the same sync, once.
  const insisted = {
    Id: KNOWN,
    operation: "update",
    error_type: "conflict",
    override_flag: "CLIENT_OVERRIDE",
  } as const;
  device.device.run(insertInto("ClientSyncConflict", insisted));
  expect(await device.sync()).toBe(true);
  expect(org.webServiceCalls.map(({ service }) => service)).toEqual(["Prepare.order"]);
  expect([...waiting(), ...device.read("SELECT Id FROM ClientSyncLog")]).toEqual([]);
});

it("are each made until they have succeeded, also where a save has asked for several", async () => {
  // No record is saved here: with no change of the record waiting, an action after an update is
  // due at once.
  for (const service of ["Bill.order", "Stock.order"]) logAction(KNOWN, "After Save/Update", service);
  org.switches.mishaps.push({ kind: "broken", on: "/Bill" });
  expect(await device.sync()).toBe(false);
  org.switches.mishaps.length = 0;
  expect(await device.sync()).toBe(true);
  const services = org.webServiceCalls.map(({ service }) => service);
  // Stock.order appears once, so its success was kept although the run as a whole failed.
  // Bill.order comes last as the call made up for; how often it was tried is left open.
  expect([services.filter((service) => service === "Stock.order"), services.at(-1), waiting()]).toEqual([
    ["Stock.order"],
    "Bill.order",
    [],
  ]);
});

it("leave the refusal of one service standing when another has nothing against the record", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  for (const service of ["DemoService.Refuse", "Prepare.order"]) logAction(KNOWN, "Before Save/Update", service);
  const conflicts = () => device.read("SELECT Id FROM ClientSyncConflict");
  const { technician } = device.device;
  const { post } = technician;
  // Holds the accepting service's request back until the refusal has been written down, so that
  // its good answer is sure to come second. That is the order in which it could wipe out the
  // question.
  technician.post = async (path, ...more) => {
    if (path.includes("/Prepare")) await expect.poll(conflicts, { interval: 5, timeout: 10_000 }).toHaveLength(1);
    return post(path, ...more);
  };
  await device.sync();
  // One entry comes from each table: the question still stands, and the update still waits for the
  // answer to it.
  expect([...conflicts(), ...device.read("SELECT Id FROM ClientSyncLog")]).toEqual([{ Id: KNOWN }, { Id: KNOWN }]);
});

it("wait for what the technician has changed while the record went up", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, "After Save/Update", "Bill.order");
  const edit = insertInto("ClientSuccSyncLog", {
    Id: KNOWN,
    change_type: "client",
    operation: "update",
    object_name: ORDER,
  });
  // The upload deletes the change from ClientSyncLog once it is done with it. At that very moment
  // the trigger writes a further edit of the same record, as if the technician had saved during
  // the sync.
  device.device.run(`CREATE TRIGGER edit AFTER DELETE ON ClientSyncLog BEGIN ${edit}; END`);
  await device.sync();
  expect([org.webServiceCalls.length, waiting()]).toEqual([0, [{ Id: KNOWN }]]);
  // Otherwise the next upload would bring forth yet another edit, and the call would have to wait
  // again.
  device.device.run("DROP TRIGGER edit");
  await device.sync();
  expect([org.webServiceCalls.length, waiting()]).toEqual([1, []]);
});

it.each([0, 1])(
  "find a new order completed that was completed before it went up, with its lines: %i",
  async (count) => {
    const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hammerfest", ZAVAZ__Order_Status__c: "Open" };
    const order = await device.save(ORDER, values);
    if (count > 0) await device.save(LINE, { [ORDER]: order }, order);
    await device.save(ORDER, { Id: order, ZAVAZ__Order_Status__c: "Closed" });
    logAction(order, "After Save/Insert", "Bill.order");
    const found: unknown[] = [];
    // Takes the service's place in the org and notes what it would find at the moment of the call.
    // The order is looked up by its city, because the device's own id for it means nothing there.
    org.webServices["Bill.order"] = (_, crm) => {
      const [made] = crm.whereAny(ORDER, "ZAVAZ__City__c", ["Hammerfest"]);
      found.push([made?.["ZAVAZ__Order_Status__c"], crm.whereAny(LINE, ORDER, [made!.Id]).length]);
    };
    await device.sync();
    // A single entry stands for a single call. With one line it reads Closed and 1, so the later
    // status and the line must both have arrived before the call, not just the bare order.
    expect([found, waiting()]).toEqual([[["Closed", count]], []]);
  },
);

it("are made once more for a save that comes in the middle of a call", async () => {
  logAction(KNOWN, "After Save/Update", "Bill.order");
  const { technician } = device.device;
  const { post } = technician;
  technician.post = (path, ...more) => {
    // Changes the action's time while its first call is on the way, as a further save would. The
    // count of calls is still 0 then, so later calls are left alone.
    if (path.includes("/Soap/class/") && org.webServiceCalls.length === 0) {
      device.device.run("UPDATE DpxWebServiceActionsLog SET action_time = '2'");
    }
    return post(path, ...more);
  };
  // The first call answers for time 1, but the row now says 2 and has to stay. The second sync
  // calls again and clears it, and the third finds nothing to do.
  for (const calls of [1, 2, 2]) {
    await device.sync();
    expect(org.webServiceCalls).toHaveLength(calls);
  }
});

it.each(["their call", "a question about lines"])(
  "leave the next run alone when theirs is stopped during %s",
  async (at) => {
    const contact = await device.save("Contact", { LastName: "Olsen", AccountId: CUSTOMER });
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Contact__c: contact }); // goes when the contact has its id
    const { technician, manager } = device.device;
    const { get } = technician;
    // Fulfilled as soon as the device sends a question with COUNT(), which is the sign that the
    // run has come as far as the lines.
    const isAsked = new Promise<void>((tell) => {
      technician.get = (path) => {
        if (path.includes("COUNT()")) tell();
        return get(path);
      };
    });
    if (at === "their call") logAction("a0W000000000002EAA", "After Save/Update", "Bill.order");
    // Not awaited, since this run is to be stopped halfway.
    void device.sync();
    if (at === "their call") await expect.poll(() => waiting().length, { interval: 5 }).toBe(0);
    else await isAsked;
    manager.stopSync();
    org.switches.delay = 1000; // long enough for the stopped run to go on
    await device.sync([["SyncInitServer"]]);
    // The new run has a single step, which uploads nothing. Were the order's update gone, the
    // stopped run would have carried on behind its back.
    expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([{ Id: KNOWN }]);
  },
);

it.each([
  { event: "Before Save/Update", isMerging: false },
  { event: "After Save/Update", isMerging: false },
  { event: "After Save/Update", isMerging: true },
] as const)(
  "change an order in the technician's name, who gets it back with its lines and isn't asked: %o",
  async (example) => {
    device.set("IPAD018_SET016", String(example.isMerging));
    // Works under the technician's own user name, so the org records the service's changes as the
    // technician's.
    const service = await Office.open(org, USERNAME);
    const { technician } = device.device;
    const { post } = technician;
    // Changes the records just before the request goes on, which stands for what the service does
    // during its call. The line is read further down, but this runs only in the sync, when it is
    // there.
    technician.post = async (path, ...more) => {
      if (path.includes("/Soap/class/")) {
        await service.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
        await service.change(LINE, { Id: line!.Id, ZAVAZ__Work_Description__c: "Free" });
      }
      return post(path, ...more);
    };
    const [line] = device.read<{ Id: string }>(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`);
    logAction(KNOWN, example.event, "Prepare.order");
    // The download follows the upload in the same sync and brings back what the service has
    // changed.
    const steps = [...UPLOAD, ["SyncFetchUpdatedRecords"]];
    // The second round shows that the first has left nothing behind that would make the device
    // take the service's change for a conflict.
    for (const city of ["Vadsø", "Moss"]) {
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: city });
      await device.sync(structuredClone(steps), "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
      const fields = "ZAVAZ__Street__c AS street, ZAVAZ__City__c AS city";
      // Both sides are kept: the street comes from the service, the city from the technician.
      expect(device.read(`SELECT ${fields} FROM ${ORDER} WHERE Id = '${KNOWN}'`)).toEqual([{ street: "Dock 4", city }]);
      expect(device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Work_Description__c = 'Free'`)).toEqual([line]);
      expect(device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
    }
  },
);

it("add lines to an order and delete others, which the technician sees with the new total", async () => {
  const service = await Office.open(org, USERNAME);
  const lines = () => device.read<{ Id: string }>(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`);
  // A line that the device has before the sync, and that the service then deletes.
  const [gone] = lines();
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, ...more) => {
    if (path.includes("/Soap/class/")) {
      await service.add(LINE, { [ORDER]: KNOWN, ZAVAZ__Work_Description__c: "Travel" });
      await service.delete(LINE, gone!.Id);
    }
    return post(path, ...more);
  };
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, "After Save/Update", "Price.order");
  expect(await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]])).toBe(true);
  // The added line has to arrive attached to its order, not merely to exist on the device.
  expect(device.read(`SELECT ${ORDER} AS id FROM ${LINE} WHERE ZAVAZ__Work_Description__c = 'Travel'`)).toEqual([
    { id: KNOWN },
  ]);
  expect(lines()).not.toContainEqual(gone);
});

it("leave the technician the question about what the office changes before the record goes up once more", async () => {
  const [service, office] = [await Office.open(org, USERNAME), await Office.open(org)];
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  await service.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
  const { manager } = device.device;
  const sendAgain = manager.triggerRecursiveDataSync.bind(manager);
  // Steps in between the first attempt and the repeat. The office, under another name, sets the
  // very field that the technician has changed, so sending Vadsø again unasked would write over
  // Moss.
  manager.triggerRecursiveDataSync = async (goOn) => {
    await office.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    sendAgain(goOn);
  };
  await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  expect(device.read("SELECT Id, error_type AS type FROM ClientSyncConflict")).toEqual([
    { Id: KNOWN, type: "conflict" },
  ]);
});

// The number says how many more uploads the org turns down, each of them using up one. With 1, the
// repeat gets through and nobody is asked; with 30, the repeat fails as well and the question is
// put.
it.each([
  { objections: 1, asked: 0 },
  { objections: 30, asked: 1 },
  { objections: 30, asked: 1, isComputed: true },
  { objections: 30, asked: 1, isComputed: true, isMerging: true },
])("ask the technician once the org objects to what has gone up again: %o", async (example) => {
  const { objections, asked, isComputed, isMerging = false } = example;
  device.set("IPAD018_SET016", String(isMerging));
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  if (isComputed) await noteComputedFields({ recordId: KNOWN, processId: "P1", values: { ZAVAZ__Total__c: 5 } });
  await (await Office.open(org, USERNAME)).change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
  org.switches.objections = objections;
  await device.sync();
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toHaveLength(asked);
  expect(device.read("SELECT Id FROM ClientSyncLog")).toHaveLength(asked);
  // A sync tries twice at most, the first attempt and one repeat: 30 falls to 28, and 1 falls to 0
  // without going below.
  expect(org.switches.objections).toBe(Math.max(objections - 2, 0));
});

it("ask nobody about what has gone up again where its answer got lost, and they have gone on with it", async () => {
  const service = await Office.open(org, USERNAME);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  await service.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
  const { manager, technician } = device.device;
  const sendAgain = manager.triggerRecursiveDataSync.bind(manager);
  // The mishap is set up only when the repeat begins, so the first attempt is answered as usual.
  // The original method is put back at once, which keeps a further repeat from losing its answer
  // too.
  manager.triggerRecursiveDataSync = (goOn) => {
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_UPDATE", times: 1 });
    manager.triggerRecursiveDataSync = sendAgain;
    sendAgain(goOn);
  };
  const { post } = technician;
  technician.post = async (path, ...more) => {
    try {
      // Without the await, a rejected promise would leave the function past the catch, and the
      // change below would not be made.
      return await post<never>(path, ...more);
    } catch (reason) {
      // The update has reached the org although its answer is lost. This change comes on top of
      // it, so the record there no longer looks as the device left it.
      await service.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 5" });
      throw reason;
    }
  };
  await device.sync();
  // The mishap is good for one time, so an empty list proves that it has struck.
  expect(org.switches.mishaps).toEqual([]);
  expect(device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
});

it.each([
  { isMerging: true, isPageOpen: false },
  { isMerging: false, isPageOpen: false },
  { isMerging: true, isPageOpen: true },
])(
  "leave the technician the question about what both have changed, the office during the sync: %o",
  async (example) => {
    device.set("IPAD018_SET016", String(example.isMerging));
    const [service, office] = [await Office.open(org, USERNAME), await Office.open(org)];
    // An open page has its record registered here until it is closed. In that case the second edit
    // is saved after the sync instead of during the call.
    if (example.isPageOpen) SyncData.addOpenRecords("page", [KNOWN]);
    const record = await Data.getRecord({ Id: KNOWN });
    // Goes through the same record object each time, as a page does that stays open over several
    // saves.
    const save = async (city: string) => {
      record.setValue("City", city);
      const { change } = await record.writeRecord();
      await SyncData.writeSyncRecords({ updateRecords: [change!] });
    };
    const { technician } = device.device;
    const { post } = technician;
    technician.post = async (path, ...more) => {
      if (path.includes("/Soap/class/")) {
        if (!example.isPageOpen) await save("Hamar");
        // The office's change comes first and the service's second, so the latest change in the
        // org bears the technician's name. The office's Moss must be noticed all the same.
        await office.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
        await service.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
      }
      return post(path, ...more);
    };
    await save("Vadsø");
    logAction(KNOWN, "After Save/Update", "Bill.order");
    const state = { USER_INFO: { UserId: "005000000000001AAA" } };
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]], "ONECALLSYNC", state);
    // The second sync is to find the org as it is, without further changes during a call.
    technician.post = post;
    if (example.isPageOpen) await save("Hamar");
    SyncData.removeOpenRecords("page");
    await device.sync(undefined, "ONECALLSYNC", state);
    // Hamar here stands against Moss in the org, and neither may win unasked.
    expect(device.read("SELECT Id, error_type AS type FROM ClientSyncConflict")).toEqual([
      { Id: KNOWN, type: "conflict" },
    ]);
  },
);

it.each([
  { event: "After Save/Update", answer: "CLIENT_OVERRIDE" },
  { event: "After Save/Insert", answer: "SERVER_OVERRIDE" },
] as const)("end with the technician's answer where the office has removed their process: %o", async (example) => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
  logAction(KNOWN, example.event, "Bill.order");
  // For this process the layout operation answers with an error, so the call cannot be put
  // together.
  device.device.run("UPDATE DpxWebServiceActionsLog SET dpx_process_id = 'REMOVED'");
  const conflicts = () => device.read("SELECT Id, error_type AS type FROM ClientSyncConflict");
  expect(await device.sync()).toBe(true);
  // The action is due after the upload, so the update has left in spite of the error, which
  // becomes a question to the technician.
  expect([conflicts(), device.read("SELECT Id FROM ClientSyncLog")]).toEqual([[{ Id: KNOWN, type: "error" }], []]);
  device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${example.answer}'`);
  expect(await device.sync()).toBe(true);
  expect([conflicts(), waiting()]).toEqual([[], []]);
});

it("are made once where an office's module has asked for them without a time", async () => {
  logAction(KNOWN, "After Save/Update", "Bill.order");
  // In SQL a comparison with NULL is never true, not even with another NULL. A finished action
  // looked up by an equal time would therefore stay and be made again in the second run.
  device.device.run("UPDATE DpxWebServiceActionsLog SET action_time = NULL");
  for (let run = 0; run < 2; run++) await device.sync([["AfterUpdateWebserviceActions"]]);
  expect([org.webServiceCalls.length, waiting()]).toEqual([1, []]);
});

// The new line is deleted before the org has heard of it, the known one while the org still has
// it. Either way the action has to go without a call, as there is no record left to make it for.
it.each(["known", "new"])("are given up with a record that the technician deletes: a %s one", async (kind) => {
  const [line] = device.read<{ Id: string }>(`SELECT Id FROM ${LINE} LIMIT 1`);
  const id = kind === "new" ? await device.save(LINE, { [ORDER]: KNOWN }, KNOWN) : line!.Id;
  logAction(id, "After Save/Update", "Bill.line");
  await device.delete(id);
  await device.sync();
  expect([org.webServiceCalls, waiting()]).toEqual([[], []]);
});
