import { expect, it, onTestFailed, onTestFinished } from "vitest";
import "../purge.ts";
import "../upload.ts";
import { RandomDay } from "./testing/random-day.ts";
import type { WorkingDevice } from "./testing/working-device.ts";

/** `SYNC_DAYS=200 SYNC_SEED=1000` goes through many days, `SYNC_STEPS=1000` through long ones. */
const DAYS = Number(process.env["SYNC_DAYS"] ?? 2);
const STEPS = Number(process.env["SYNC_STEPS"] ?? 40);
const SEED = Number(process.env["SYNC_SEED"] ?? 1);

const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

it.each(seeds)("keeps what was typed last on random day %i", { timeout: 60_000 + STEPS * 1_000 }, async (seed) => {
  const day = await RandomDay.start(seed);
  onTestFinished(() => day.stop());
  onTestFailed(() => console.log(day.diary.join("\n")));
  for (let step = 0; step < STEPS; step++) await day.step();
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
  expect({
    doubled: orders.length - byName.size,
    lost: [...made].filter((name) => !byName.has(name) && !deleted.has(name) && !dropped.has(name)),
    backAgain: [...deleted].filter((name) => byName.has(name)),
    overwritten: day.typed.missingIn(byName),
  }).toEqual({ doubled: 0, lost: [], backAgain: [], overwritten: [] });
  for (const device of day.devices) {
    expect(day.ordersOn(device)).toEqual(orders);
    expect(device.read("SELECT Id, operation FROM ClientSyncLog")).toEqual([]);
    expect(localIdsOn(device)).toEqual([]);
  }
});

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
