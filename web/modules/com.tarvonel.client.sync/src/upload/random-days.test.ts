import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import "../upload.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

/** `SYNC_STEPS=1000 SYNC_SEED=7` runs a long sequence, and always the same one. */
const STEPS = Number(process.env["SYNC_STEPS"] ?? 60);
const SEED = Number(process.env["SYNC_SEED"] ?? 1);

let org: Org;
let office: Visitor;
let devices: WorkingDevice[];

beforeAll(async () => {
  org = await startOrg();
  office = await signIn(org);
  devices = [];
  for (const name of ["tablet", "phone", "laptop"]) devices.push(await WorkingDevice.start(org, name));
}, 60_000);
afterAll(async () => {
  for (const device of devices) device.stop();
  await org.stop();
});

it(`leaves org and devices in agreement after ${STEPS} random steps`, { timeout: 60_000 + STEPS * 2_000 }, async () => {
  const random = randomNumbers(SEED);
  const one = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  let count = 0;
  /** The streets of new orders tell them apart; some are deleted again, or given up. */
  const made = new Set<string>();
  const unwanted = new Set<string>();
  const noteUnwanted = (device: WorkingDevice, where: string) => {
    for (const { street } of device.read<{ street: string }>(
      `SELECT ZAVAZ__Street__c AS street FROM ${ORDER} WHERE ${where}`,
    )) {
      unwanted.add(street);
    }
  };

  /** Something that a technician does. */
  const work = async (device: WorkingDevice) => {
    const orders = device.read<{ Id: string }>(`SELECT Id FROM ${ORDER} ORDER BY Id`);
    const lines = device.read<{ Id: string }>(`SELECT Id FROM ${LINE} ORDER BY Id`);
    const text = `${device.name} ${++count}`;
    const choice = random();
    if (choice < 0.4 && orders.length > 0) await device.save(ORDER, { Id: one(orders).Id, ZAVAZ__City__c: text });
    else if (choice < 0.5 && lines.length > 0) await device.delete(one(lines).Id);
    else if (choice < 0.55 && orders.length > 0) {
      const { Id } = one(orders);
      noteUnwanted(device, `Id = '${Id}'`);
      await device.delete(Id);
    } else if (choice < 0.75 || orders.length === 0) {
      made.add(text);
      await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: text });
    } else {
      const order = one(orders).Id;
      await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    }
  };

  /** The technician says what shall become of refused changes. */
  const decide = (device: WorkingDevice, isLast = false) => {
    const isGivenUp = isLast || random() < 0.5;
    if (isGivenUp) noteUnwanted(device, "Id IN (SELECT Id FROM ClientSyncConflict WHERE operation = 'insert')");
    const flag = isGivenUp
      ? "CASE operation WHEN 'insert' THEN 'CLIENT_DELETE' ELSE 'SERVER_OVERRIDE' END"
      : "'CLIENT_OVERRIDE'";
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = ${flag}`);
  };

  for (let step = 0; step < STEPS; step++) {
    const device = one(devices);
    await device.takeUp();
    const choice = random();
    if (choice < 0.6) {
      await work(device);
      continue;
    }
    decide(device);
    if (choice < 0.7) org.switches.mishaps.push({ kind: one(["cut", "answer lost", "busy"] as const), times: 1 });
    if (choice > 0.85) {
      device.device.requestsLeft = Math.floor(random() * 150);
      void device.sync();
      await waitFor(() => device.device.requestsLeft <= 0 || !device.device.manager.getIsRunning());
      device.device.restart();
    } else {
      const sync = device.sync();
      if (random() < 0.5) {
        await new Promise((pass) => setTimeout(pass, random() * 60));
        await work(device);
      }
      await sync;
    }
    org.switches.mishaps.length = 0;
  }

  for (let round = 0; round < 4; round++) {
    for (const device of devices) {
      await device.takeUp();
      decide(device, true);
      expect(await device.sync()).toBe(true);
    }
  }

  const fields = "Id, ZAVAZ__City__c, ZAVAZ__Street__c";
  const wanted = await recordsAtOrg(`SELECT ${fields} FROM ${ORDER} WHERE OwnerId = '005000000000001AAA'`);
  const streets = wanted.map((record) => record["ZAVAZ__Street__c"]).filter((street) => made.has(String(street)));
  expect(streets).toEqual([...new Set(streets)]);
  expect([...made].filter((street) => !unwanted.has(street) && !streets.includes(street))).toEqual([]);
  for (const device of devices) {
    expect(device.read(`SELECT ${fields} FROM ${ORDER} ORDER BY Id`)).toEqual(wanted);
    expect(device.read("SELECT Id, operation FROM ClientSyncLog")).toEqual([]);
    expect(localIdsOn(device)).toEqual([]);
  }
});

async function recordsAtOrg(query: string): Promise<Record<string, unknown>[]> {
  const path = `/services/data/v24.0/query?${new URLSearchParams({ q: `${query} ORDER BY Id` })}`;
  const { body } = await office.get<{ records: Record<string, unknown>[] }>(path);
  return body.records.map(({ attributes: _, ...record }) =>
    Object.fromEntries(Object.entries(record).map(([field, value]) => [field, value ?? ""])),
  );
}

/** In whatever table. */
function localIdsOn(device: WorkingDevice): string[] {
  const tables = device.read<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  return tables.flatMap(({ name }) =>
    device
      .read(`SELECT * FROM \`${name}\``)
      .filter((row) => Object.values(row).some((value) => /\w{3}_local_\d/.test(String(value))))
      .map((row) => `${name}: ${JSON.stringify(row)}`),
  );
}

async function waitFor(isDone: () => boolean): Promise<void> {
  for (let turn = 0; !isDone() && turn < 500; turn++) await new Promise((pass) => setTimeout(pass, 10));
}

/** Mulberry32. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
