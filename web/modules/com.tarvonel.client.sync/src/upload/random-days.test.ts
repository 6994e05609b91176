import { afterAll, beforeAll, expect, it } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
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
  // this one tells the server of changed fields only, the others of whole records
  devices[0]!.device.run(insertInto("MobileDeviceSettings", { setting_id: "IPAD018_SET016", value: "true" }));
});
afterAll(async () => {
  for (const device of devices) device.stop();
  await org.stop();
});

it(`leaves org and devices in agreement after ${STEPS} random steps`, { timeout: 60_000 + STEPS * 2_000 }, async () => {
  const random = randomNumbers(SEED);
  const one = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const ordersOn = (device: WorkingDevice, where = "1 = 1") =>
    device.read<Order>(`SELECT Id, ZAVAZ__Street__c AS street FROM ${ORDER} WHERE ${where} ORDER BY Id`);
  let count = 0;

  /** The streets of new orders, by which they can be told apart whatever their ids are. */
  const made = new Set<string>();
  const nameOf = ({ Id, street }: Order) => (made.has(street) ? street : Id);
  /** By order: who has written a city into it, and which one in the end. */
  const cities = new Map<string, Map<WorkingDevice, string>>();
  /** Orders that somebody has deleted, or of which somebody has given up a change. */
  const givenUp = new Set<string>();

  /** Something that a technician does, most likely with what is new. */
  const work = async (device: WorkingDevice) => {
    const orders = ordersOn(device);
    const fresh = orders.filter(({ Id }) => Id.includes("_local_"));
    const order = one(fresh.length > 0 && random() < 0.6 ? fresh : orders);
    const lines = device.read<Order>(`SELECT Id FROM ${LINE} ORDER BY Id`);
    const text = `${device.name} ${++count}`;
    const choice = random();
    if (choice < 0.45) {
      cities.set(nameOf(order), new Map(cities.get(nameOf(order))).set(device, text));
      await device.save(ORDER, { Id: order.Id, ZAVAZ__City__c: text });
    } else if (choice < 0.5) {
      givenUp.add(nameOf(order));
      await device.delete(order.Id);
    } else if (choice < 0.6 && lines.length > 0) {
      await device.delete(one(lines).Id);
    } else if (choice < 0.8) {
      made.add(text);
      await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: text });
    } else {
      await device.save(LINE, { ZAVAZ__Service_Order__c: order.Id, ZAVAZ__Line_Type__c: "Parts" }, order.Id);
    }
  };

  /** The technician says what shall become of refused changes. */
  const decide = (device: WorkingDevice, isLast = false) => {
    const isGivingUp = isLast || random() < 0.5;
    const refused = ordersOn(device, "Id IN (SELECT Id FROM ClientSyncConflict)");
    if (isGivingUp) for (const order of refused) givenUp.add(nameOf(order));
    const flag = "CASE operation WHEN 'insert' THEN 'CLIENT_DELETE' ELSE 'SERVER_OVERRIDE' END";
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = ${isGivingUp ? flag : "'CLIENT_OVERRIDE'"}`);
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
  const names = wanted.map(({ Id, ZAVAZ__Street__c }) => nameOf({ Id, street: ZAVAZ__Street__c } as Order));
  expect(names).toEqual([...new Set(names)]);
  expect([...made].filter((name) => !givenUp.has(name) && !names.includes(name))).toEqual([]);
  for (const [place, name] of names.entries()) {
    const typed = [...(cities.get(name)?.values() ?? [])];
    const isUndisputed = typed.length === 1 && !givenUp.has(name);
    if (isUndisputed) expect([name, wanted[place]!["ZAVAZ__City__c"]]).toEqual([name, typed[0]]);
  }
  for (const device of devices) {
    expect(device.read(`SELECT ${fields} FROM ${ORDER} ORDER BY Id`)).toEqual(wanted);
    expect(device.read("SELECT Id, operation FROM ClientSyncLog")).toEqual([]);
    expect(localIdsOn(device)).toEqual([]);
  }
});

interface Order {
  Id: string;
  street: string;
}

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
