import { expect } from "vitest";
import type { RandomDay } from "./random-day.ts";
import type { WorkingDevice } from "./working-device.ts";

/** Goes through the day, lets all devices sync in the evening, and expects that nothing was lost, doubled or overwritten. */
export async function liveThrough(day: RandomDay, steps: number): Promise<void> {
  for (let step = 0; step < steps; step++) await day.step();
  for (let round = 0; round < 4; round++) {
    for (const device of day.devices) {
      await device.takeUp();
      await day.decide(device, true);
      expect(await device.sync()).toBe(true);
    }
  }

  const orders = await day.ordersAtOrg();
  const byName = new Map(orders.map((order) => [day.nameOf(order), order]));
  const { made, deleted, dropped } = day;
  const remaining = orders.filter((order) => !dropped.has(day.nameOf(order)));
  expect({
    doubled: orders.length - byName.size,
    lost: [...made].filter((name) => !byName.has(name) && !deleted.has(name) && !dropped.has(name)),
    backAgain: [...deleted].filter((name) => byName.has(name)),
    overwritten: day.typed.missingIn(await day.textsAtOrg()),
    miscounted: day.visits.faults(byName),
    parts: await day.parts.faults(new Map(remaining.map((order) => [order.Id, day.nameOf(order)])), day.devices),
  }).toEqual({ doubled: 0, lost: [], backAgain: [], overwritten: [], miscounted: [], parts: [] });
  for (const device of day.devices) {
    expect(day.ordersOn(device)).toEqual(orders);
    expect(device.read("SELECT Id, operation FROM ClientSyncLog")).toEqual([]);
    expect(localIdsOn(device)).toEqual([]);
  }
}

/**
 * Finds the device's own ids in all tables. Cache keys don't count: notes about a save keep such an id until the next save of
 * that kind.
 */
function localIdsOn(device: WorkingDevice): string[] {
  const tables = device.read<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  return tables.flatMap(({ name }) =>
    device
      .read(`SELECT * FROM \`${name}\``)
      .filter(({ key: _, ...row }) => Object.values(row).some((value) => /\w{3}_local_\d/.test(String(value))))
      .map((row) => `${name}: ${JSON.stringify(row)}`),
  );
}
