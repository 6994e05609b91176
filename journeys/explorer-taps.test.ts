/*
 * Lets a seeded random generator tap, type, drag, go back and start syncs in the explorer, then
 * closes it and compares the device's records with the org's. Errors thrown in the page are
 * collected along the way and must be none. Each step adds a line to a diary, which is printed if
 * the test fails.
 */
import type { Page } from "playwright-core";
import { it } from "vitest";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { Device } from "./device.ts";
import { FilledDevice } from "./filled-device.ts";
import { dragFrom } from "./finger.ts";
import { findTargets } from "./hurried-technician.ts";
import { compare } from "./synced-records.ts";

/** `TAPS_SEED` and `TAPS_STEPS` vary the hour of work. */
const SEED = Number(process.env["TAPS_SEED"] ?? 1);
/**
 * The steps are an upper limit: the loop ends sooner when the explorer has been closed.
 */
const STEPS = Number(process.env["TAPS_STEPS"] ?? 60);
/**
 * Besides plain values, markup and quotes are typed, which would show up if a text were taken for
 * HTML or SQL.
 */
const TYPED = ["Pump 7", "12.5", "New <b>x</b>", "';--"];
const RECORDS = ["Installed_Product", "Site", "Sub_Location"].map((name) => `ZAVAZ__${name}__c`);

it.concurrent.for(["tablet", "phone"] as const)(
  "the explorer of a %s brings to the org whatever is tapped, typed and dragged in it while syncs run",
  async (form, { expect, onTestFailed, onTestFinished }) => {
    const filled = await FilledDevice.start(form);
    onTestFinished(() => filled.throwAway());
    const { device } = filled;
    const { page } = device;
    const faults: string[] = [];
    page.on("pageerror", ({ message }) => faults.push(message));
    const diary: string[] = [];
    onTestFailed(() => console.error(diary.join("\n")));

    // The same seed repeats the same draws, but the targets found on the screen also depend on how
    // far a running sync has come.
    const chance = new Chance(SEED);
    await device.takeStep(1, "Open tree view");
    const explorer = device.explorer.owner();
    await explorer.contentFrame().getByRole("treeitem").first().waitFor();
    // keys may reach the back button and close the explorer
    for (let step = 0; step < STEPS && (await explorer.count()) > 0; step++) diary.push(await act(device, chance));

    await explorer.contentFrame().locator("#spincenter").waitFor({ state: "detached" });
    // One step back may close just a dialog or a list, so each round tries the back key and the
    // page's back button until the explorer is gone.
    await expect
      .poll(async () => {
        device.container.pressBack();
        await page.evaluate(() => document.querySelector<HTMLElement>("#grvComBackbtn")?.click());
        return explorer.count();
      })
      .toBe(0);
    expect([...faults, ...(await compare(filled, RECORDS))]).toEqual([]);
  },
);

/**
 * The chances are drawn one after the other, so later ones apply to what is left: about 5% syncs,
 * 4.75% back keys, 27% typing and the remaining 63% taps or drags.
 */
async function act(device: Device, chance: Chance): Promise<string> {
  const { page } = device;
  if (chance.happens(0.05)) {
    await page.evaluate(() => {
      KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!.startSync({ type: "ONECALLSYNC" });
    });
    return "a sync starts";
  }
  if (chance.happens(0.05)) {
    device.container.pressBack();
    return "back key";
  }
  if (chance.happens(0.3)) {
    const [text, key] = [chance.one(TYPED), chance.one(["Enter", "Tab", "Escape", "ArrowDown"])];
    await page.keyboard.type(text);
    await page.keyboard.press(key);
    return `types ${text} and ${key}`;
  }
  return tap(page, chance);
}

async function tap(page: Page, chance: Chance): Promise<string> {
  // The function is sent to the frame as source text, so it can't use anything from its own
  // module. If the frame goes away meanwhile, the empty list turns this step into a harmless entry
  // in the diary.
  const targets = await page
    .frame({ name: "GearlensWindow" })!
    .evaluate(findTargets)
    .catch(() => []); // the explorer is just closing
  if (targets.length === 0) return "finds nothing to tap";
  const { name, x, y } = chance.one(targets);
  if (chance.happens(0.1)) {
    await dragFrom(page, { x, y }, chance.one([-100, -50, 50, 100]));
    return `drags ${name}`;
  }
  await page.touchscreen.tap(x, y);
  return `taps ${name}`;
}
