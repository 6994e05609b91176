/*
 * Plays seeded random days in which a technician's device and an office change the same org, then
 * compares what both hold. The random steps come first, then rounds of decisions and syncs settle
 * what is still open, and only then are the org, the device and its logs checked.
 */
import { expect, it, onTestFailed, onTestFinished } from "vitest";
import { MACHINE, PLACE, RandomDay } from "./testing/random-day.ts";

/** `SYNC_DAYS=200 SYNC_SEED=1000` runs many days, `SYNC_STEPS=1000` makes each of them long. */
const DAYS = Number(process.env["SYNC_DAYS"] ?? 2);
const STEPS = Number(process.env["SYNC_STEPS"] ?? 40);
const SEED = Number(process.env["SYNC_SEED"] ?? 1);

/**
 * The default seeds 1 and 2 cover both kinds of org, since `RandomDay.start` makes it forget local
 * ids for even seeds.
 */
const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

it.each(seeds)("loses and doubles nothing on random day %i", { timeout: 240_000 + STEPS * 1_000 }, async (seed) => {
  const day = await RandomDay.start(seed);
  onTestFinished(() => day.stop());
  onTestFailed(() => console.log(day.diary.join("\n")));
  for (let step = 0; step < STEPS; step++) await day.step();
  // A sync can raise new conflicts, which the next round decides.
  for (let round = 0; round < 3; round++) {
    await day.decide();
    expect(await day.device.sync({ type: "incremental" })).toMatchObject({ type: "complete" });
  }

  // parts follow their machine, even if somebody has moved them elsewhere
  for (const { name } of day.onDevice(MACHINE, "ZAVAZ__Parent__c <> ''")) day.typed.forget(name, ["place"]);
  const all = [...(await day.atOrg(PLACE)), ...(await day.atOrg(MACHINE))];
  const byName = new Map(all.map((thing) => [thing.name, thing]));
  const lost = [...day.made].filter((name) => !byName.has(name));
  const backAgain = day.deleted.filter((name) => byName.has(name));
  // Things of the same name share one map entry, so 12 records with 11 names give `doubled: 1`.
  expect({
    doubled: all.length - byName.size,
    lost,
    backAgain,
    overwritten: day.typed.missingIn(byName),
  }).toEqual({
    doubled: 0,
    lost: [],
    backAgain: [],
    overwritten: [],
  });
  const known = [...day.onDevice(PLACE), ...day.onDevice(MACHINE)];
  // A record whose Id the org lacks is compared with undefined, and fails.
  expect(known).toEqual(known.map(({ Id }) => all.find((thing) => thing.Id === Id)));
  const left = ["ClientSyncLog", "ClientSyncLogTransient", "ClientSyncConflict"].flatMap((log) =>
    day.device.read(`SELECT * FROM ${log}`),
  );
  expect(left).toEqual([]);
});
