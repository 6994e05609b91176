/*
 * Plays one random working day per seed: steps run until the day book holds a fault or the day is
 * over, then the work is ended, everything is sent, and the org's records are checked against the
 * work and the day book.
 */
import { expect, it, onTestFailed, onTestFinished } from "vitest";
import { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { startOrg } from "#org/org";
import { RandomWork } from "./testing/random-work.ts";

/** `WORK_DAYS=200 WORK_SEED=1000` tests many days, `WORK_STEPS=1000` long ones. */
const DAYS = Number(process.env["WORK_DAYS"] ?? 2);
const STEPS = Number(process.env["WORK_STEPS"] ?? 200);
const SEED = Number(process.env["WORK_SEED"] ?? 1);

/**
 * The seeds follow one another: WORK_SEED=1000 with WORK_DAYS=3 gives 1000, 1001 and 1002, so a
 * day that failed can be run alone with its number as WORK_SEED and WORK_DAYS=1.
 */
const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

it.each(seeds)(
  "stores what was changed, and nothing else, on random day %i",
  { timeout: 240_000 + STEPS * 50 },
  async (seed) => {
    const org = await startOrg();
    const book = new DayBook();
    const work = await RandomWork.start({ org, office: await Office.open(org), book }, { seed });
    onTestFinished(async () => {
      await work.stop();
      await org.stop();
    });
    onTestFailed(() => console.log(book.diary.join("\n")));
    for (const name of (await work.readOrg()).keys()) book.known.add(name);

    for (let step = 0; step < STEPS && book.faults.length === 0; step++) await work.step();
    expect(book.faults).toEqual([]);
    await work.endWork();
    org.switches.delay = 0;
    for (let round = 0; round < 4; round++) await work.sendAll();
    const records = await work.readOrg();
    work.check(records);
    book.check(records);
    expect(book.faults).toEqual([]);
  },
);
