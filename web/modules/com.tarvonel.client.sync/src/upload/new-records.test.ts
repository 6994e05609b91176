/*
 * Checks what becomes of records that a device makes under a local id once a sync takes them to
 * the server. The tests save through a simulated device, run one or more syncs, and then compare
 * the device's tables with the org and with what is left as a conflict or unsent. Many of them
 * step in halfway, through spies on the upload or a callback during the sync, because the outcome
 * depends on the moment at which somebody types, deletes or decides. Those about machines start an
 * explorer of their own on the same org, and stop it at the end.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { AttachFile } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { Crm } from "#org/crm/crm";
import { findObject } from "#org/crm/objects";
import { Rights } from "#org/crm/rights";
import { readChanges } from "../sync-step/change-log.ts";
import { refreshRecords } from "../sync-step/server-changes.ts";
import { SYNCS } from "../syncs.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { SyncPutInsert } from "./put-insert.ts";
import {
  conflicts,
  decide,
  device,
  duringSync,
  KNOWN,
  type Order,
  office,
  ordersAtOrg,
  ordersHere,
  org,
  sendFromOffice,
  unsent,
} from "./testing/org-and-device.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

// With `spy: true` these modules keep their real behaviour, but their exports become mocks.
// `atNextCall` needs that for `readChanges` and `refreshRecords`, which couldn't be replaced for a
// single call otherwise.
vi.mock(import("../sync-step/change-log.ts"), { spy: true });
vi.mock(import("../sync-step/server-changes.ts"), { spy: true });

describe("a new record", () => {
  it("gets its id from the server, and so does everything that names it", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Tromsø" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    // These rows go straight into the tables, past `device.save`. Each names the order's local id
    // in a column of another name, so a table that the replacement of ids leaves out shows up in
    // the expectations below.
    device.device.run(insertInto("RecentItems", { RecordId: order, ObjectName: ORDER }));
    device.device.run(insertInto("SFAttachments", { Id: "attach_local_1", parent_id: order }));
    device.device.run(insertInto("SyncDependentLog", { local_id: "a0I_local_1_1", parent_record_id: order }));
    // Here the id is part of the draft's key, not a value in a column, so the draft has to move to
    // a new key to be found under the server's id.
    const draftOf = (id: string) => new Draft<object>(() => `CHECKLIST_ANSWERS.${id}.stock`);
    draftOf(order).write(() => ({ missing: "Oil" }));
    // `write` isn't awaited, so the draft may not be stored yet. A restart before that could lose
    // it, and the test would fail for the wrong reason.
    await vi.waitFor(async () => expect(await draftOf(order).read()).not.toBeNull());
    await device.restart();
    await device.takeUp();
    await device.sync();
    const { Id } = (await ordersAtOrg("ZAVAZ__City__c = 'Tromsø'"))[0]!;
    expect(await draftOf(Id).read()).toEqual({ missing: "Oil" });
    expect(ordersHere("ZAVAZ__City__c = 'Tromsø'")).toMatchObject([{ Id }]);
    // The line needs both: its own id from the server, and the order's new one in its reference.
    // The condition proves the second, the pattern the first.
    expect(device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${Id}'`)).toEqual([
      { Id: expect.not.stringContaining("local") },
    ]);
    expect(device.read("SELECT RecordId FROM RecentItems")).toEqual([{ RecordId: Id }]);
    expect(device.read("SELECT parent_id FROM SFAttachments")).toEqual([{ parent_id: Id }]);
    expect(device.read("SELECT parent_record_id FROM SyncDependentLog")).toEqual([{ parent_record_id: Id }]);
  });

  describe("into which somebody else types as soon as it is at the server", () => {
    const isStreet = "ZAVAZ__Street__c = 'Storgata 1'";
    const syncWhile = async (work: () => Promise<unknown>) => {
      // The order of steps is the point. When `SyncPutInsert` comes to refresh records, the order
      // is already at the org and can be found by its street. The technician's work comes next,
      // then the office writes Bergen, and only then does the real refresh run and meet that
      // value.
      atNextCall(refreshRecords, "SyncPutInsert", async (refresh) => {
        const [{ Id }] = (await ordersAtOrg(isStreet)) as [Order];
        await work();
        const value = JSON.stringify({ Id, ZAVAZ__City__c: "Bergen" });
        await sendFromOffice("PUT_UPDATE", { key: "CLIENT_OVERRIDE", value });
        return refresh();
      });
      await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    };
    let order: string;

    beforeEach(async () => {
      device.set("IPAD018_SET016", "true"); // single fields go up
      order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Storgata 1" });
      // The second save comes before the first sync, so the city is a change to a record that the
      // server has never seen. Mandal must not go up again once the office has written Bergen, or
      // it would overwrite that or raise a conflict.
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal" });
    });

    it("keeps that", async () => {
      await syncWhile(async () => {});
      expect(await ordersAtOrg(isStreet)).toMatchObject([{ city: "Bergen" }]);
      expect(ordersHere(isStreet)).toMatchObject([{ city: "Bergen" }]);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    });

    it("waits for a decision where the technician has gone on with the same", async () => {
      // Moss is saved after the insert has reached the org, but before Bergen does. Both sides
      // have then changed the same field, so neither value may win by itself: the org keeps
      // Bergen, the device Moss, and a conflict remains even after another sync.
      await syncWhile(() => device.save(ORDER, { Id: order, ZAVAZ__City__c: "Moss" }));
      await device.sync();
      expect(await ordersAtOrg(isStreet)).toMatchObject([{ city: "Bergen" }]);
      expect(ordersHere(isStreet)).toMatchObject([{ city: "Moss" }]);
      expect(conflicts()).toMatchObject([{ operation: "update", error_type: "conflict" }]);
    });
  });

  /** Has the technician delete it when its values have been read, but not marked as sent yet. */
  const deleteDuringSync = async (Id: string) => {
    const { __markAsSent: mark } = SyncPutInsert.prototype;
    const marking = vi.spyOn(SyncPutInsert.prototype, "__markAsSent");
    marking.mockImplementationOnce(async function (this: SyncPutInsert, ...sent) {
      await device.delete(Id, KNOWN);
      return mark.apply(this, sent);
    });
    await device.sync();
  };

  /** The sync sends what is typed right before it reads the values. */
  const typeAllTheTime = async (Id: string) => {
    const type = (text: string) => device.save(LINE, { Id, ZAVAZ__Work_Description__c: text }, KNOWN);
    await type("Seal 1");
    // Seal 1 is there before the sync, Seal 2 comes just before the step reads the changes, and
    // Seal 3 follows when the sync is over. Only the last may survive, on both sides.
    atNextCall(readChanges, "SyncPutInsert", async (read) => {
      await type("Seal 2");
      return read();
    });
    await device.sync();
    await type("Seal 3");
  };

  // Each row gives the title, what happens on the way, and the descriptions that have to be left
  // at the end. An empty list means that the line is gone.
  it.each<[string, (Id: string) => Promise<unknown>, string[]]>([
    ["changed before, while and after it is", typeAllTheTime, ["Seal 3"]],
    ["changed", (Id) => duringSync(() => device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Seals" })), ["Seals"]],
    ["deleted", deleteDuringSync, []],
  ])(
    "that is %s on its way is the same on both sides, even if only the next sync can replace its id",
    async (_, work, left) => {
      const line = { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Work_Description__c: "Seal" };
      const Id = await device.save(LINE, line, KNOWN);
      // While this statement fails, the device can't replace the local id by the server's,
      // although the record may have arrived. The next sync, for which it is allowed again, has to
      // catch up without making the line a second time.
      device.device.refused = "UPDATE OR REPLACE `ClientSuccSyncLog`";
      await work(Id);
      device.device.refused = undefined;
      await device.sync();
      // The pattern fits every description used here, from Seal to Seal 3. A copy left under
      // another id or with an older text would therefore appear as an additional row.
      const select = `SELECT Id, ZAVAZ__Work_Description__c FROM ${LINE} WHERE ZAVAZ__Work_Description__c LIKE 'Seal%'`;
      const here = device.read(select);
      expect(here.map((row) => row["ZAVAZ__Work_Description__c"])).toEqual(left);
      // `toMatchObject` also compares the length of arrays, so after a deletion the empty list
      // demands that the org has no such line either.
      expect(await office.query(select)).toMatchObject(here);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    },
  );

  it("that another application wants to have on the server goes with those that it refers to", async () => {
    const newOrder = (city: string) => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: city });
    // `order` is declared only below. That works because the function is first called after the
    // orders have been saved; called any earlier, it would fail or name no order.
    const newLine = () => device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    let [order, other, wanted, later] = ["", "", "", ""];
    await duringSync(async () => {
      [order, other] = [await newOrder("Hamar"), await newOrder("Moss")];
      [wanted, later] = [await newLine(), await newLine()];
    });
    // The copy keeps whatever the run does to its list of steps away from the shared `SYNCS`. Only
    // one line is asked for, yet its order has to go first, as the line names it. The second line
    // and the order in Moss stay in the log.
    await device.sync(structuredClone([...SYNCS.INSERT_LOCAL_RECORDS!]), "INSERT_LOCAL_RECORDS", {
      INSERT_RECORD_IDS: [wanted],
    });
    expect(device.read("SELECT Id FROM ClientSyncLog ORDER BY Id")).toEqual([{ Id: later }, { Id: other }]);
    const [{ Id }] = ordersHere("ZAVAZ__City__c = 'Hamar'") as [Order];
    expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")).toMatchObject([{ Id }]);
    // The line that stays behind must already name the order by its new id, or it would later go
    // up with a reference that the server doesn't know.
    const references = device.read(`SELECT ZAVAZ__Service_Order__c AS work FROM ${LINE} WHERE Id = '${later}'`);
    expect(references).toEqual([{ work: Id }]);
  });

  it.each(["complete", "answer lost"] as const)("gets to the server also in a circle of three: %s", async (kind) => {
    const newLine = (other?: string) =>
      device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Work_Detail__c: other }, KNOWN);
    // The first line names nothing, the second names the first, and the last names the second.
    // Changing the first to name the last closes the circle, so no order of inserts lets each line
    // find its reference already at the server.
    const first = await newLine();
    const last = await newLine(await newLine(first));
    await device.save(LINE, { Id: first, ZAVAZ__Work_Detail__c: last });
    if (kind === "answer lost") org.switches.mishaps.push({ kind, on: "PUT_INSERT", times: 1 });
    // One sync has to be enough if all goes well. If the answer to the inserts is lost, a second
    // one has to find out what has arrived.
    for (let times = kind === "complete" ? 1 : 2; times > 0; times--) await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
    const q = `SELECT Id, ZAVAZ__Work_Detail__c FROM ${LINE} WHERE ZAVAZ__Work_Detail__c != null ORDER BY Id`;
    const { body } = await office.get<{ records: Record<string, string>[] }>(
      `/services/data/v60.0/query?${new URLSearchParams({ q })}`,
    );
    const references = new Map(body.records.map((line) => [line["Id"], line["ZAVAZ__Work_Detail__c"]]));
    const [begin] = references.keys();
    // Three steps along the references lead back to the line where they began.
    expect(references.get(references.get(references.get(begin)))).toBe(begin);
    const here = device.read(
      `SELECT Id, ZAVAZ__Work_Detail__c FROM ${LINE} WHERE ZAVAZ__Work_Detail__c <> '' ORDER BY Id`,
    );
    // The server adds `attributes` to each record, which the device has no column for. Without it,
    // ids and references must be equal on both sides.
    expect(here).toEqual(body.records.map(({ attributes: _, ...line }) => line));
  });

  it.each([
    { filled: "nobody", told: [{ message: expect.stringMatching(/"Ring twice"; .* What, Subject$/) }] },
    { filled: "the office's own code", told: [] },
  ])(
    "that is an appointment says what it has lost in read-only fields that $filled fills",
    async ({ filled, told }) => {
      const closed = ["Subject", "WhatId"].map((name) => findObject("Event")!.field(name)!);
      const allow = (isOpen: boolean) => {
        for (const field of closed) Object.assign(field, { createable: isOpen, updateable: isOpen });
      };
      const { insert } = Crm.prototype;
      const inserting = vi.spyOn(Crm.prototype, "insert").mockImplementation(function (this: Crm, object, given) {
        // The rights are set only as the insert runs. With "nobody", both fields are thus still
        // open when the device saves the appointment, and closed when the org stores it.
        allow(filled !== "nobody");
        const values = { Subject: "Visit", WhatId: KNOWN };
        return insert.call(this, object, { ...given, ...(object === "Event" && values) });
      });
      const times = { StartDateTime: "2026-01-05 08:00:00", EndDateTime: "2026-01-05 09:00:00" };
      const Id = await device.save("Event", { Subject: "Visit", WhatId: KNOWN, ...times });
      // A note as if an earlier closing of Location had already cost a text. The one message has
      // to tell of this and of the fields lost in the insert, which is why the pattern asks for
      // "Ring twice" first and for "What, Subject" at its end.
      const justClosed = { fields: { "00U": [{ name: "Location" }] }, unsent: { [Id]: { Location: "Ring twice" } } };
      const note = { key: "CLOSED_FIELDS", value: JSON.stringify(justClosed) };
      if (filled === "nobody") device.device.run(insertInto("ClientCache", note));
      await device.sync();
      const conflicts = device.read("SELECT error_message AS message FROM ClientSyncConflict");
      decide("CLIENT_OVERRIDE");
      await device.sync();
      // `allow` changes the field descriptions in place, so they have to be opened again, or later
      // tests would meet read-only fields. This comes before the expectation, so that a failure
      // there can't prevent it.
      inserting.mockRestore();
      allow(true);
      expect([conflicts, unsent()]).toEqual([told, []]);
    },
  );

  it("that is a machine goes without a customer that the technician can't see, if something else tells whose it is", async () => {
    const [machines, hidden] = ["ZAVAZ__Installed_Product__c", "001000000000002AAA"];
    const explorer = await WorkingDevice.start(org, "explorer", [machines, "ZAVAZ__Site__c"]);
    const { viewOf } = Rights.prototype;
    const viewing = vi.spyOn(Rights.prototype, "viewOf").mockImplementation(function (this: Rights, object) {
      const sees = viewOf.call(this, object);
      return (record) => record["Id"] !== hidden && sees(record);
    });
    const Parent = "a0I000000000001EAA";
    // Both machines name the hidden customer, but only the valve has a parent as well. The first
    // sync reports both. In the second the valve goes up without the customer, while the pump,
    // with nothing else to tell whose it is, stays refused.
    const part = await explorer.save(machines, { Name: "Valve", ZAVAZ__Company__c: hidden, ZAVAZ__Parent__c: Parent });
    const alone = await explorer.save(machines, { Name: "Pump", ZAVAZ__Company__c: hidden });
    const refused = () => explorer.read<{ Id: string }>("SELECT Id FROM ClientSyncConflict").map(({ Id }) => Id);
    await explorer.sync();
    expect(refused().sort()).toEqual([part, alone].sort()); // as texts, "_100" comes before "_99"
    await explorer.sync();
    viewing.mockRestore();
    expect(refused()).toEqual([alone]);
    // Ids from the server go on with a digit after the prefix, local ones with an underscore, so
    // this finds the valve only if it has got its new id.
    const valves = explorer.read(
      `SELECT ZAVAZ__Parent__c AS Parent FROM ${machines} WHERE Name = 'Valve' AND Id LIKE 'a0I0%'`,
    );
    expect(valves).toContainEqual({ Parent });
    explorer.stop();
  });

  it("that the server refuses waits for the technician, who may give it up", async () => {
    const Id = await device.save(ORDER, { ZAVAZ__City__c: "Molde" });
    device.device.files.picked = { name: "pump.jpg", content: "x" };
    await ask(AttachFile, { recordId: Id });
    await device.save("Event", { Subject: "Visit", WhatId: Id, StartDateTime: "2026-01-05 08:00:00" });
    // This appointment exists already and is only moved to the new order. The one above is new
    // itself. When the order is given up, they have to fare differently: the known one returns to
    // its former order, the new one has none and ends up with an empty reference.
    await device.save("Event", { Id: "00U000000000001EAA", Subject: "Visit", WhatId: Id });
    await device.sync();
    expect(conflicts()).toEqual([{ Id, operation: "insert", error_type: "error", override_flag: "" }]);
    await duringSync(async () => decide("CLIENT_DELETE")); // while the server refuses it once more
    await device.sync();
    expect([...conflicts(), ...unsent(), ...ordersHere(`Id = '${Id}'`), ...device.device.files]).toEqual([]);
    const visits = device.read("SELECT WhatId FROM Event WHERE Subject = 'Visit' ORDER BY WhatId");
    expect(visits).toEqual([{ WhatId: "" }, { WhatId: KNOWN }]); // the known appointment is for its own order again
  });

  it("that is a machine and given up leaves the order its own machine, and a part in the place to which it was moved", async () => {
    const machines = "ZAVAZ__Installed_Product__c";
    const explorer = await WorkingDevice.start(org, "explorer", [machines, "ZAVAZ__Site__c"]);
    const [order, part] = [`${ORDER} WHERE Id = '${KNOWN}'`, "a0I000000000002EAA"];
    const machineOf = `SELECT ZAVAZ__Component__c AS machine FROM ${order}`;
    const before = explorer.read(machineOf);
    const place = "a0S000000000001EAA";
    // The customer "nobody" makes the server refuse the machine, so that there is a conflict to
    // decide.
    const made = await explorer.save(machines, { Name: "Pump", ZAVAZ__Company__c: "nobody", ZAVAZ__Site__c: place });
    await explorer.save(ORDER, { Id: KNOWN, ZAVAZ__Component__c: made });
    await explorer.save(machines, { Id: part, ZAVAZ__Parent__c: made, ZAVAZ__Site__c: place });
    await explorer.sync();
    explorer.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
    await explorer.sync();
    expect(explorer.read(machineOf)).toEqual(before);
    const moved = `SELECT ZAVAZ__Parent__c AS whole, ZAVAZ__Site__c AS place FROM ${machines} WHERE Id = '${part}'`;
    // Unlike the order, the part doesn't get its former reference back: it has been moved to a new
    // place, which stays, and only the parent that no longer exists is emptied.
    expect(explorer.read(moved)).toEqual([{ whole: "", place }]);
    explorer.stop();
  });

  it("that is a machine and lacks a value is told while an order waits for it, until that goes or the machine is given up", async () => {
    const machines = "ZAVAZ__Installed_Product__c";
    const explorer = await WorkingDevice.start(org, "explorer", [machines]);
    const told = () => explorer.read<{ Id: string }>("SELECT Id FROM ClientSyncConflict").map(({ Id }) => Id);
    const make = async (Name: string) => {
      const Id = await explorer.save(machines, { Name, ZAVAZ__Company__c: CUSTOMER });
      explorer.device.run(insertInto("ClientSyncLogTransient", { Id, ObjectName: machines })); // as the explorer does
      return Id;
    };
    const pump = await make("Pump");
    await explorer.sync();
    // The pump lacks its serial number, but nothing depends on it yet, so the technician isn't
    // bothered.
    expect(told()).toEqual([]);
    await explorer.save(ORDER, { Id: KNOWN, ZAVAZ__Component__c: pump, ZAVAZ__City__c: "Molde" });
    await explorer.sync();
    // Now an order names the pump, and its whole change waits, the city included: the org still
    // has Kiel. With the serial number, the next sync takes both, and Molde arrives.
    expect([told(), (await ordersAtOrg(`Id = '${KNOWN}'`))[0]!.city]).toEqual([[pump], "Kiel"]);
    await explorer.save(machines, { Id: pump, ZAVAZ__Serial_Lot_Number__c: "P-1" });
    await explorer.sync();
    expect([told(), (await ordersAtOrg(`Id = '${KNOWN}'`))[0]!.city]).toEqual([[], "Molde"]);

    const valve = await make("Valve");
    await explorer.save(ORDER, { Id: KNOWN, ZAVAZ__Component__c: valve, ZAVAZ__City__c: "Moss" });
    await explorer.sync();
    explorer.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
    await explorer.sync();
    const left = explorer.read("SELECT Id FROM ClientSyncLogTransient UNION SELECT Id FROM ClientSyncLog");
    // Giving up the valve has to free the order as well: its city gets to the org, and neither log
    // keeps a trace of the machine.
    expect([told(), left, (await ordersAtOrg(`Id = '${KNOWN}'`))[0]!.city]).toEqual([[], [], "Moss"]);
    explorer.stop();
  });

  it.each([{ page: "the order's" }, { page: "its own" }])(
    "takes a line along that $page page saves as it is given up",
    async (example) => {
      const order = await device.save(ORDER, { ZAVAZ__City__c: "Molde" });
      await device.sync();
      decide("CLIENT_DELETE");
      await device.sync();
      // The line is saved under the id of an order that has just been given up, as from a page
      // that is still open. It can never go up, so the next sync has to remove it without a
      // conflict.
      const line = { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" };
      const Id = await device.save(LINE, line, example.page === "its own" ? undefined : order);
      await device.sync();
      expect([...conflicts(), ...unsent(), ...device.read(`SELECT Id FROM ${LINE} WHERE Id = '${Id}'`)]).toEqual([]);
    },
  );
});
