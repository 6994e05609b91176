/*
 * Runs whole syncs between a device and an org and compares what they hold afterwards. The tests
 * save records on the device, let the org refuse, alter or move some where the case needs it,
 * sync, and then read `conflicts()`, `unsent()` and the orders at the org. Such rules of the org
 * are either functions in `org.ownCode`, or spies on `Crm.prototype`, which act on its instances
 * until they are restored.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { Crm } from "#org/crm/crm";
import { fullId } from "#org/crm/ids";
import { Rights } from "#org/crm/rights";
import { readData } from "#org/data-files";
import { Refusal } from "#org/refusal";
import { allDialects } from "#org/switches/dialects";
import { UPLOAD } from "../syncs.ts";
import { Office } from "../testing/office.ts";
import {
  changeDevice,
  conflicts,
  decide,
  device,
  KNOWN,
  type Order,
  office,
  ordersAtOrg,
  ordersHere,
  org,
  unsent,
} from "./testing/org-and-device.ts";
import { CUSTOMER, LINE, ORDER } from "./testing/working-device.ts";

it("understands the org whatever form its answers have, and however little they hold", async () => {
  org.switches.dialects = allDialects;
  org.switches.pageSize = 2;
  const [made, line] = [await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Moss" }), LINE];
  for (const ZAVAZ__Line_Type__c of ["Parts", "Labor", "Travel"]) {
    await device.save(line, { ZAVAZ__Service_Order__c: made, ZAVAZ__Line_Type__c }, made);
  }
  // With the new order, these three make up the four orders in Moss that are expected after the
  // sync.
  const known = ordersHere(`Id <> '${made}' ORDER BY Id LIMIT 3`).map(({ Id }) => Id);
  for (const Id of known) await device.save(ORDER, { Id, ZAVAZ__City__c: "Moss" });
  const [gone] = device.read<Order>(`SELECT Id FROM ${line} ORDER BY Id`);
  await device.delete(gone!.Id);
  expect([await device.sync(), unsent(), conflicts()]).toEqual([true, [], []]);
  expect(ordersHere("ZAVAZ__City__c = 'Moss'")).toHaveLength(4);
  // Finds the new order by its city instead of by `made`, the id from before the sync. The three
  // known orders are left out because they may have lines of their own, so just Parts, Labor and
  // Travel count.
  expect(
    device.read(`SELECT Id FROM ${line} WHERE ZAVAZ__Service_Order__c NOT IN ('${known.join("', '")}')
    AND ZAVAZ__Service_Order__c IN (SELECT Id FROM ${ORDER} WHERE ZAVAZ__City__c = 'Moss')`),
  ).toHaveLength(3);
});

it.each([
  { rights: "final", count: 1 }, // the technician may make orders, but not change them
  { rights: "private", count: 0 }, // the office gives new orders to others
] as const)("sends a completed new order with its last status where it can't follow: %o", async ({ rights, count }) => {
  const list = readData<{ Technician: Record<string, string[]> }>("rights").Technician[rights]!;
  const usual = [...list];
  // Refills the same array instead of replacing it, so that whoever holds it sees the usual rights
  // again. A second call changes nothing, which lets the test call it early and again when it
  // finishes.
  const endRights = () => void list.splice(0, list.length, ...usual);
  list.push(ORDER);
  onTestFinished(endRights);
  // Without `before` the record is new. The order thus belongs to somebody else from the moment it
  // is inserted, and the technician has to get its last status across all the same.
  org.ownCode.push(({ object, record, before }) => {
    if (rights === "private" && object === ORDER && !before) record["OwnerId"] = fullId("005#2");
  });
  await changeDevice("tablet");
  const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Order_Status__c: "Open", ZAVAZ__City__c: "Hamar" };
  const Id = await device.save(ORDER, values);
  if (count > 0) await device.save(LINE, { [ORDER]: Id }, Id);
  // Nothing has been synced yet, so the device has both the insert as "Open" and the change to
  // "Closed" still to send.
  await device.save(ORDER, { Id, ZAVAZ__Order_Status__c: "Closed" });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  // The org is asked under the usual rights, not under those of the example.
  endRights();
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar' AND ZAVAZ__Order_Status__c = 'Closed'")).toHaveLength(1);
});

it("completes a new order in a second step where the office has refused to get it completed", async () => {
  // This rule stays in force during both syncs. As it refuses just inserts, "Closed" can reach the
  // org only as a change to an order that was inserted with another status.
  org.ownCode.push(({ object, record, before }) => {
    const isCompleted = object === ORDER && !before && record["ZAVAZ__Order_Status__c"] === "Closed";
    if (isCompleted) throw new Refusal(400, "New orders can't be completed");
  });
  const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Order_Status__c: "Open", ZAVAZ__City__c: "Hamar" };
  const Id = await device.save(ORDER, values);
  await device.save(ORDER, { Id, ZAVAZ__Order_Status__c: "Closed" });
  await device.sync();
  expect(conflicts()).toMatchObject([{ Id, operation: "insert" }]);
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar' AND ZAVAZ__Order_Status__c = 'Closed'")).toHaveLength(1);
});

it.each([
  { name: "that the device doesn't have", target: "a0W000000000092EAA" },
  { name: "that the technician may not see", target: "a0W000000000092EAA", isHidden: true },
  { name: "that has gone to a colleague and is still here", target: "a0W000000000006EAA" },
])("takes a line out of its order when the office has moved it to one $name", async ({ target, isHidden }) => {
  const office = await Office.open(org);
  const lines = `SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`;
  const [moved, ...others] = device.read<{ Id: string }>(lines);
  await office.change(ORDER, { Id: target, OwnerId: "005000000000003AAA" });
  await office.change(LINE, { Id: moved!.Id, [ORDER]: target });
  const views = vi.spyOn(Rights.prototype, "viewOf");
  onTestFinished(() => views.mockRestore());
  // Hides the target order and also the line that now names it, so the technician can see neither
  // of them.
  if (isHidden) views.mockReturnValue((record) => ![record.Id, record[ORDER]].includes(target));
  const contact = await device.save("Contact", { LastName: "Olsen", AccountId: CUSTOMER });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Contact__c: contact }); // goes in a second pass
  const get = vi.spyOn(device.device.technician, "get");
  // Paths are URL-encoded, hence `%20`. The calls are counted anew whenever this runs, so it also
  // works after `mockClear`.
  const questions = () => get.mock.calls.filter(([path]) => path.includes(`FROM%20${LINE}`));
  await device.sync();
  expect(questions()).toHaveLength(2);
  if (isHidden) await device.sync(); // until its work has gone up, the order keeps its lines
  expect(device.read(lines)).toEqual(others);
  // Forgets the calls so far but keeps the spy. The next sync has no new change from the device
  // and may ask for lines once, against twice in the sync with two passes.
  get.mockClear();
  await device.sync();
  expect(questions()).toHaveLength(1);
});

// The order could go up both as a line on its customer's page and as the header of its own line.
// Finding exactly one at the org rules out a duplicate.
it("sends a new order once that was made as a line of its customer and has lines of its own", async () => {
  const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Selent" }, CUSTOMER);
  await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
  await device.save("Account", { Name: "Old Mill" });
  expect(await device.sync()).toBe(true);
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Selent'")).toHaveLength(1);
});

it("sends what was done on an order before the order itself, which the office may lock once it is completed", async () => {
  // Taken before the spy is set, as a call to `Crm.prototype.update` from inside the mock would
  // end up in the mock again.
  const { update } = Crm.prototype;
  const updating = vi.spyOn(Crm.prototype, "update").mockImplementation(function (this: Crm, id, given) {
    const order = this.find(this.find(id)?.[ORDER]);
    if (order?.["ZAVAZ__Visit_Note__c"] === "Completed") throw new Refusal(400, "The order is completed");
    return update.call(this, id, given);
  });
  // Saved before its line on purpose: if changes went up in the order in which they were made, the
  // line would be refused.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Completed" });
  await device.save(LINE, { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Bring oil" }, KNOWN);
  await device.sync();
  updating.mockRestore();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it.each([
  { order: "known", isRefused: false, isMerging: true },
  { order: "known", isRefused: false, isMerging: false },
  { order: "known", isRefused: true, isMerging: true },
  { order: "new", isRefused: false, isMerging: true },
  { order: "new", isRefused: false, isMerging: false },
])(
  "completes an order only after all of its lines, and keeps what the org makes of it for them: %o",
  async (example) => {
    const { order, isRefused, isMerging } = example;
    device.set("IPAD018_SET016", String(isMerging));
    const { insert } = Crm.prototype;
    // Acts as an org whose own code changes the order with every line. Each inserted line sets the
    // status to "In Progress" and adds " and a line" to the street. A line that comes after the
    // order was closed is refused, so the order has to go last, and without writing over the
    // street.
    const inserting = vi.spyOn(Crm.prototype, "insert").mockImplementation(function (this: Crm, object, given) {
      if (object !== LINE) return insert.call(this, object, given);
      const header = this.find(given[ORDER] as string)!;
      if (isRefused || header["ZAVAZ__Order_Status__c"] === "Closed") throw new Refusal(400, "The order is completed");
      const street = `${header["ZAVAZ__Street__c"] ?? ""} and a line`;
      this.update(header.Id, { ZAVAZ__Order_Status__c: "In Progress", ZAVAZ__Street__c: street });
      return insert.call(this, object, given);
    });
    const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Order_Status__c: "Open", ZAVAZ__City__c: "Hamar" };
    const Id = order === "new" ? await device.save(ORDER, values) : KNOWN;
    const first = await device.save(LINE, { [ORDER]: Id }, Id);
    await device.save(LINE, { [ORDER]: Id, ZAVAZ__Work_Detail__c: first }); // on a page of its own
    await device.save(ORDER, { Id, ZAVAZ__Order_Status__c: "Closed", ZAVAZ__City__c: "Gjøvik" });
    await device.sync();
    inserting.mockRestore();
    const where = "ZAVAZ__City__c = 'Gjøvik' AND ZAVAZ__Order_Status__c = 'Closed'";
    const [closed] = await office.query(`SELECT ZAVAZ__Street__c FROM ${ORDER} WHERE ${where}`);
    // Counts the marks: a street that ends in " and a line and a line" splits into three pieces,
    // which makes two lines. Text that was in the street before doesn't matter.
    const lines = String(closed?.["ZAVAZ__Street__c"] ?? "").split(" and a line").length - 1;
    // When refused, just the first line becomes a conflict. The second names it in
    // `ZAVAZ__Work_Detail__c` and can't go without it, so both remain unsent.
    expect([lines, conflicts().length, unsent().length]).toEqual(isRefused ? [0, 1, 2] : [2, 0, 0]);
    // Needed for the refused example: without a closed order the count above would be 0 as well,
    // which is what that example expects. The order must be completed even though its lines were
    // refused.
    expect(closed).toBeDefined();
  },
);

it("sends orders whose record type the office has removed, and leaves the type to the org", async () => {
  const removed = "012000000000099AAA";
  org.switches.mishaps.push({ kind: "trigger fails", on: removed }); // as the org answers to types that it doesn't know
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar", RecordTypeId: removed });
  // Has a type that the org accepts, to show that types aren't dropped from all orders once one
  // has failed.
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Moss", RecordTypeId: "012000000000002AAA" });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo", RecordTypeId: removed });
  await device.sync();
  const types = `SELECT ZAVAZ__City__c AS city, RecordTypeId AS type FROM ${ORDER} WHERE ZAVAZ__City__c IN ('Hamar', 'Moss')`;
  expect([conflicts(), unsent()]).toEqual([[], []]);
  expect(device.read(`${types} ORDER BY city`)).toEqual([
    { city: "Hamar", type: "" },
    { city: "Moss", type: "012000000000002AAA" },
  ]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
});

it("keeps a 0 that was typed, here and at the server", async () => {
  // The number 0 is falsy in JavaScript while the text "0" is truthy, so a careless check for
  // empty values could lose one and keep the other.
  const zeros = { ZAVAZ__Visit_Note__c: "0", ZAVAZ__Visit_Count__c: 0 };
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar", ...zeros });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Hamar", ...zeros });
  // Fetches after the upload, so that the device's values have also survived the way back. The
  // steps are cloned because a spread alone would still share the inner arrays with `UPLOAD`.
  await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
  const where = "ZAVAZ__City__c = 'Hamar'";
  // In the template strings below, the array turns into a list of names separated by commas.
  const columns = Object.keys(zeros);
  expect(device.read(`SELECT ${columns} FROM ${ORDER} WHERE ${where}`)).toEqual([zeros, zeros]);
  const query = new URLSearchParams({ q: `SELECT ${columns} FROM ${ORDER} WHERE ${where}` });
  const { body } = await office.get<{ records: object[] }>(`/services/data/v60.0/query?${query}`);
  expect(body.records).toMatchObject([zeros, zeros]);
});
