/*
 * Each seed becomes one test that drives one generated day through the imported purge and upload
 * code, and a failing day prints its diary.
 */
import { it, onTestFailed, onTestFinished } from "vitest";
import "../purge.ts";
import "../upload.ts";
import { liveThrough } from "./testing/live-through.ts";
import { RandomDay } from "./testing/random-day.ts";

/** `SYNC_DAYS=200 SYNC_SEED=1000` goes through many days, `SYNC_STEPS=1000` through long ones. */
const DAYS = Number(process.env["SYNC_DAYS"] ?? 2);
const STEPS = Number(process.env["SYNC_STEPS"] ?? 40);
const SEED = Number(process.env["SYNC_SEED"] ?? 1);

/**
 * With SYNC_SEED=1000 and SYNC_DAYS=3 the seeds are 1000, 1001 and 1002.
 */
const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

it.each(seeds)("keeps what was typed last on random day %i", { timeout: 240_000 + STEPS * 1_000 }, async (seed) => {
  const day = await RandomDay.start(seed);
  onTestFinished(() => day.stop());
  onTestFailed(() => console.log(day.diary.join("\n")));
  await liveThrough(day, STEPS);
});
