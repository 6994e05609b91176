/*
 * Replays seeded random working days in which a device's saves are split between the application's
 * own save and the explorer's SyncData, then leaves it to the shared day runner to play the steps.
 * Each seed becomes a test of its own, so a failing day can be repeated by its number.
 */
import { it, onTestFailed, onTestFinished, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import "#modules/com.tarvonel.client.sync/src/purge";
import "#modules/com.tarvonel.client.sync/src/upload";
import { liveThrough } from "#modules/com.tarvonel.client.sync/src/upload/testing/live-through";
import { RandomDay } from "#modules/com.tarvonel.client.sync/src/upload/testing/random-day";
import type { WorkingDevice } from "#modules/com.tarvonel.client.sync/src/upload/testing/working-device";
import type { Values } from "../requests.ts";
import { SyncData } from "./sync-data.ts";

/** `SYNC_DAYS=200 SYNC_SEED=1000` runs many days, `SYNC_STEPS=1000` makes each of them long. */
const DAYS = Number(process.env["SYNC_DAYS"] ?? 1);
const STEPS = Number(process.env["SYNC_STEPS"] ?? 40);
const SEED = Number(process.env["SYNC_SEED"] ?? 1);

/**
 * With SYNC_DAYS=3 and SYNC_SEED=1000, the days 1000, 1001 and 1002 run.
 */
const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);
/**
 * One minute plus a second per step: the default 40 steps may take 100 seconds.
 */
const timeout = 60_000 + STEPS * 1_000;

it.each(seeds)(
  "loses nothing when both applications work on the same records on random day %i",
  { timeout },
  async (seed) => {
    vi.stubGlobal("parent", { KLOR });
    const day = await RandomDay.start(seed);
    onTestFinished(async () => {
      await day.stop();
      vi.unstubAllGlobals();
    });
    onTestFailed(() => console.log(day.diary.join("\n")));
    day.devices.forEach(shareWithExplorer);
    await liveThrough(day, STEPS);
  },
);

/** Every other save comes from an explorer in the application's window. */
function shareWithExplorer(device: WorkingDevice): void {
  // Bound before the method is replaced, since the replacement would otherwise call itself.
  const save = device.save.bind(device);
  let saves = 0;
  device.save = async (objectName, values, parentId) => {
    // Saves with a parent go straight to the application and don't advance the count, so the
    // alternation covers only the others, starting with the explorer.
    if (parentId || saves++ % 2) return save(objectName, values, parentId);
    const Id = values.Id ?? Data.__generateId(objectName)!;
    const operation = values.Id ? "update" : "insert";
    await SyncData.writeRecords([{ objectName, operation, values: { ...(values as Values), Id } }]);
    return Id;
  };
}
