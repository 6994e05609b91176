/*
 * Runs two technicians' tablets against one org and checks that their changes to the same work
 * order come together. The helpers save and read inside each device's page, through the client's
 * own data functions, so no screen is involved. Jonas works offline while Erik syncs; Jonas then
 * meets the conflict and settles it, and in the end both databases must hold the same order with
 * nothing left waiting.
 */
import type { Browser } from "playwright-core";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
const SHARED = "a0W000000000003EAA";
const CUSTOMER = "001000000000001AAA";

let browser: Browser;
let org: Org;
let erik: Device;
let jonas: Device;

beforeEach(async () => {
  [browser, org] = await Promise.all([openBrowser(), startOrg()]);
  org.happen("an appointment goes to a colleague"); // from then on both technicians have its work order
  erik = new Device(browser, "tablet", org.address);
  jonas = new Device(browser, "tablet", org.address);
  await Promise.all([open(erik, "tech@demo.example"), open(jonas, "de@demo.example")]);
});
afterEach(async () => {
  await Promise.all([erik.throwAway(), jonas.throwAway()]);
  await browser.close();
  await org.stop();
});

async function open(device: Device, username: string): Promise<void> {
  await device.start();
  await device.signIn(username);
  await device.waitUntilSynced();
}

/** Changes a record or creates a new one, as screens do. Returns its id. */
function save(device: Device, type: string, values: Record<string, string>): Promise<string> {
  return device.page.evaluate(
    async ([type, values]) => {
      const { Data, execQuery } = com.tarvonel.client.offline.sal.model.utils;
      const [known] = await execQuery({
        query: `SELECT * FROM ${type} WHERE Id = ?`,
        queryBinds: [values["Id"] ?? ""],
      });
      // A stored row is the base and the given values replace its fields. When the query finds no
      // row, known is undefined and spreads to nothing, so the record starts from the given values
      // alone.
      const data: Record<string, string | number | null> & { Id?: string } = { ...known, ...values };
      const { isInsert, change } = await Data.writeRecord({ data, type });
      if (change) await Data.writeSyncRecords(isInsert ? [change] : [], isInsert ? [] : [change]);
      return data.Id!;
    },
    [type, values] as const,
  );
}

function read(device: Device, query: string): Promise<Record<string, string>[]> {
  return device.page.evaluate(
    async (query) => com.tarvonel.client.offline.sal.model.utils.execQuery<Record<string, string>>({ query }),
    query,
  );
}

it("brings the work of two technicians together, also after a day without a connection", {
  timeout: 60_000,
}, async () => {
  await jonas.setNetwork(false);
  await save(jonas, ORDER, { Id: SHARED, ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Belt is worn" });
  // This order and its lines exist only on the device until Jonas syncs, so the lines refer to an
  // id that the org has not seen.
  const order = await save(jonas, ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Voss" });
  for (const type of ["Parts", "Travel"]) {
    await save(jonas, LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: type });
  }

  await save(erik, ORDER, { Id: SHARED, ZAVAZ__City__c: "Oslo" });
  org.switches.delay = 100;
  const sent = erik.sync();
  // With the org slowed down, the pause lets the sync get under way, so the street is saved in the
  // middle of it. The second sync picks up what the first left.
  await new Promise((pass) => setTimeout(pass, 400));
  await save(erik, ORDER, { Id: SHARED, ZAVAZ__Street__c: "Karl Johans gate 1" });
  await sent;
  org.switches.delay = 0;
  await erik.sync();

  await jonas.setNetwork(true);
  await jonas.sync();
  expect(await read(jonas, "SELECT Id, error_type FROM ClientSyncConflict")).toEqual([
    { Id: SHARED, error_type: "conflict" },
  ]);
  // The check above found a single conflict, so no WHERE is needed. Jonas syncs first to send his
  // choice, then Erik fetches it.
  await read(jonas, "UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  await jonas.sync();
  await erik.sync();

  const shared = `SELECT * FROM ${ORDER} WHERE Id = '${SHARED}'`;
  const [atErik, atJonas] = [await read(erik, shared), await read(jonas, shared)];
  expect(atErik).toEqual(atJonas);
  // The city comes from Jonas, who overrode Oslo; the street is Erik's and survives, since Jonas
  // never touched that field.
  expect(atErik).toMatchObject([
    { ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Belt is worn", ZAVAZ__Street__c: "Karl Johans gate 1" },
  ]);

  // The join finds the lines only if they still point to their order after the sync.
  const lines = await read(
    jonas,
    `SELECT line.Id, line.ZAVAZ__Line_Type__c AS type FROM ${LINE} AS line
     JOIN ${ORDER} AS work ON work.Id = ZAVAZ__Service_Order__c WHERE work.ZAVAZ__City__c = 'Voss' ORDER BY type`,
  );
  const Id = expect.stringMatching(/^a0L0/);
  expect(lines).toEqual([
    { Id, type: "Parts" },
    { Id, type: "Travel" },
  ]);
  for (const device of [erik, jonas]) {
    const left = "SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSyncConflict";
    expect(await read(device, left)).toEqual([]);
  }
});
