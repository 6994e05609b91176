import { expect, it, onTestFailed, onTestFinished } from "vitest";
import { RandomWork } from "./testing/random-work.ts";

/** `WORK_DAYS=200 WORK_SEED=1000` goes through many days, `WORK_STEPS=1000` through long ones. */
const DAYS = Number(process.env["WORK_DAYS"] ?? 2);
const STEPS = Number(process.env["WORK_STEPS"] ?? 200);
const SEED = Number(process.env["WORK_SEED"] ?? 1);

const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

it.each(seeds)(
  "stores what was changed, and nothing else, on random day %i",
  { timeout: 30_000 + STEPS * 50 },
  async (seed) => {
    const work = await RandomWork.start(seed);
    onTestFinished(() => work.stop());
    onTestFailed(() => console.log(work.diary.join("\n")));
    for (let step = 0; step < STEPS && work.faults.length === 0; step++) await work.step();
    if (work.faults.length === 0) await work.finish();
    expect(work.faults).toEqual([]);
  },
);
