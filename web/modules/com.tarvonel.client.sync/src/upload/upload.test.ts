import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Deferred } from "#lib/utils";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import "../upload.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

const KNOWN = "a0W000000000001EAA";

let org: Org;
let office: Visitor;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  office = await signIn(org);
  device = await WorkingDevice.start(org, "tablet");
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

const ordersHere = (where: string) =>
  device.read<{ Id: string; city: string }>(`SELECT Id, ZAVAZ__City__c AS city FROM ${ORDER} WHERE ${where}`);

async function ordersAtOrg(where: string): Promise<{ Id: string; city: string }[]> {
  const q = `SELECT Id, ZAVAZ__City__c FROM ${ORDER} WHERE ${where}`;
  const { body } = await office.get<{ records: Record<string, string>[] }>(
    `/services/data/v24.0/query?${new URLSearchParams({ q })}`,
  );
  return body.records.map((record) => ({ Id: record["Id"]!, city: record["ZAVAZ__City__c"] ?? "" }));
}

const conflicts = () => device.read("SELECT Id, operation, error_type, override_flag FROM ClientSyncConflict");
const unsent = () => device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSuccSyncLog");

describe("when two devices have changed the same record", () => {
  let other: WorkingDevice;

  beforeEach(async () => {
    other = await WorkingDevice.start(org, "phone");
    await other.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.takeUp();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await other.takeUp();
    await other.sync();
    await device.takeUp();
    await device.sync();
  });
  afterEach(() => other.stop());

  it.each([
    { decision: "", here: "Oslo", there: "Bergen", isOpen: true },
    { decision: "CLIENT_OVERRIDE", here: "Oslo", there: "Oslo", isOpen: false },
    { decision: "SERVER_OVERRIDE", here: "Bergen", there: "Bergen", isOpen: false },
  ])("the technician's word counts: '$decision'", async ({ decision, here, there, isOpen }) => {
    expect(conflicts()).toEqual([{ Id: KNOWN, operation: "update", error_type: "conflict", override_flag: "" }]);
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}'`);
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: here }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: there }]);
    expect([conflicts().length, unsent().length]).toEqual(isOpen ? [1, 1] : [0, 0]);
  });
});

describe("a new record", () => {
  it("gets its id from the server, and so does everything that names it", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Tromsø" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    device.device.run(insertInto("RecentItems", { RecordId: order, ObjectName: ORDER }));
    device.device.run(insertInto("SFAttachments", { Id: "attach_local_1", parent_id: order }));
    await device.sync();
    const { Id } = (await ordersAtOrg("ZAVAZ__City__c = 'Tromsø'"))[0]!;
    expect(ordersHere("ZAVAZ__City__c = 'Tromsø'")).toMatchObject([{ Id }]);
    expect(device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${Id}'`)).toEqual([
      { Id: expect.not.stringContaining("local") },
    ]);
    expect(device.read("SELECT RecordId FROM RecentItems")).toEqual([{ RecordId: Id }]);
    expect(device.read("SELECT parent_id FROM SFAttachments")).toEqual([{ parent_id: Id }]);
  });

  it("that the server had taken without the device's knowledge is not taken twice, nor is a later change lost", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Storgata 1" });
    org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
    void device.sync();
    await expect.poll(() => ordersAtOrg("ZAVAZ__Street__c = 'Storgata 1'")).toHaveLength(1);
    device.device.restart();
    org.switches.mishaps.length = 0;
    await device.takeUp();
    await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal" });
    await device.sync();
    expect(await ordersAtOrg("ZAVAZ__Street__c = 'Storgata 1'")).toMatchObject([{ city: "Mandal" }]);
    expect(ordersHere("ZAVAZ__Street__c = 'Storgata 1'")).toMatchObject([{ city: "Mandal" }]);
    expect(unsent()).toEqual([]);
  });

  it("that has got nothing but its id when the power went keeps what the server knows of it", async () => {
    device.device.run(`UPDATE ${ORDER} SET OwnerId = '', CreatedDate = '' WHERE Id = '${KNOWN}'`);
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Larvik" });
    await device.sync();
    expect(await ordersAtOrg(`OwnerId = '005000000000001AAA' AND Id = '${KNOWN}'`)).toMatchObject([{ city: "Larvik" }]);
  });

  it("that another application wants to have on the server goes with those that it refers to", async () => {
    const [order, other] = await Promise.all(
      ["Hamar", "Moss"].map((city) => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: city })),
    );
    const newLine = () => device.save(LINE, { ZAVAZ__Service_Order__c: order!, ZAVAZ__Line_Type__c: "Parts" }, order);
    const [wanted, later] = [await newLine(), await newLine()];
    const groups = [["SyncPutInsert"], ["OneCallSync"]];
    await device.sync(groups, "INSERT_LOCAL_RECORDS", { INSERT_RECORD_IDS: [wanted] });
    expect(device.read("SELECT Id FROM ClientSyncLog ORDER BY Id")).toEqual([{ Id: later }, { Id: other }]);
    const [{ Id }] = ordersHere("ZAVAZ__City__c = 'Hamar'") as [{ Id: string; city: string }];
    expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")).toMatchObject([{ Id }]);
    const references = device.read(`SELECT ZAVAZ__Service_Order__c AS work FROM ${LINE} WHERE Id = '${later}'`);
    expect(references).toEqual([{ work: Id }]);
  });

  it("that the server refuses waits for the technician, who may give it up", async () => {
    const Id = await device.save(ORDER, { ZAVAZ__City__c: "Molde" });
    await device.sync();
    expect(conflicts()).toEqual([{ Id, operation: "insert", error_type: "error", override_flag: "" }]);
    device.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
    await device.sync();
    expect([...conflicts(), ...unsent(), ...ordersHere(`Id = '${Id}'`)]).toEqual([]);
  });
});

describe("while a sync runs", () => {
  /** The upload is on its way, and its answer not yet here. */
  async function duringSync(work: () => Promise<unknown>): Promise<void> {
    org.switches.delay = 150;
    const sync = device.sync();
    await wait(100);
    await work();
    org.switches.delay = 0;
    await sync;
  }

  it("the technician may go on with a record, and nothing is lost", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bodø" });
    await duringSync(() => device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Narvik" }));
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
  });

  it("a new record may be saved as it is in the very moment in which it gets its id", async () => {
    const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);
    const before = lines().length;
    const values = { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" };
    const Id = await device.save(LINE, values, KNOWN);
    vi.spyOn(SyncData, "writeSyncRecords").mockImplementationOnce(() => {
      const saved = device.save(LINE, { ...values, Id }, KNOWN);
      return Deferred.of(saved.then(() => {})).promise();
    });
    await device.sync();
    await device.sync();
    expect(lines()).toHaveLength(before + 1);
    expect(unsent()).toEqual([]);
  });

  it("a new record that is deleted on its way doesn't come back", async () => {
    const linesHere = () =>
      device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}' ORDER BY Id`);
    const before = linesHere();
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    await duringSync(() => device.delete(line));
    expect(linesHere()).toEqual(before);
    await device.sync();
    const fresh = await WorkingDevice.start(org, "phone");
    expect(fresh.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}' ORDER BY Id`)).toEqual(before);
    fresh.stop();
  });
});
