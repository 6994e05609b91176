/** Work that a hasty change of the upload would lose, double or ask about, though each part of it looks right by itself. */
import { afterEach, beforeEach, expect, it } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import { signIn, type Visitor } from "#org/testing/visitor";
import { Office } from "../testing/office.ts";
import "../upload.ts";
import { Visits } from "./testing/visits.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

const KNOWN = "a0W000000000001EAA";
const MACHINE = "ZAVAZ__Installed_Product__c";

let org: Org;
let technician: Visitor;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  technician = await signIn(org);
  device = await WorkingDevice.startAtNewOrg(org, "tablet", [MACHINE]);
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

const conflicts = () => device.read("SELECT Id, operation, error_type, override_flag FROM ClientSyncConflict");
const unsent = () => device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSuccSyncLog");

/** The upload has reached the org, and its answer isn't here yet. */
async function duringSync(work: () => Promise<unknown>): Promise<void> {
  const { post } = device.device.technician;
  let working: Promise<unknown> | undefined;
  device.device.technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    if (String(body).includes('"ONE_CALL_SYNC"')) working ??= work();
    await working;
    return answer;
  };
  await device.sync();
  device.device.technician.post = post;
}

const decide = (decision: string) => device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}'`);

it("keeps the lines of a new order that waits for a machine, without troubling anybody about them", async () => {
  const machine = await device.save(MACHINE, { Name: "Pump", ZAVAZ__Company__c: CUSTOMER });
  device.device.run(insertInto("ClientSyncLogTransient", { Id: machine, ObjectName: MACHINE })); // it lacks a value
  const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Component__c: machine });
  const line = await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
  await device.sync();
  expect(conflicts()).toMatchObject([{ Id: machine }]);
  expect(unsent()).toEqual(expect.arrayContaining([{ Id: order }, { Id: line }]));
  await device.save(MACHINE, { Id: machine, ZAVAZ__Serial_Lot_Number__c: "P-1" });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it("completes an order after its lines also where the technician insists on what others have changed there", async () => {
  org.ownCode.push(({ object, record, before, crm }) => {
    const order = object === LINE && !before && crm.find(record[ORDER]);
    if (order && order["ZAVAZ__Order_Status__c"] === "Closed") throw new Refusal(400, "The order is completed");
    return undefined;
  });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  await device.sync();
  const first = await device.save(LINE, { [ORDER]: KNOWN }, KNOWN);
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

it.each(["known", "new"])(
  "adds up the visits that two devices have counted for the same order: a %s one",
  async (kind) => {
    const visits = new Visits();
    const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Harbour 7" };
    const order = await device.save(ORDER, {
      ...values,
      ...(kind === "known" && { Id: KNOWN, ZAVAZ__Visit_Count__c: 0 }),
    });
    await duringSync(() => visits.count(device, order, "it"));
    const read = () =>
      technician.query(`SELECT Id, ZAVAZ__Visit_Count__c FROM ${ORDER} WHERE ZAVAZ__Street__c = 'Harbour 7'`);
    const phone = await WorkingDevice.start(org, "phone");
    await visits.count(phone, (await read())[0]!["Id"]!, "it");
    await phone.sync();
    phone.stop();
    await device.takeUp();
    await device.sync();
    expect([...(await read()), ...conflicts()]).toMatchObject([{ ZAVAZ__Visit_Count__c: 2 }]);
  },
);
