import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import type { Event } from "#lib/api";
import { type Org, startOrg } from "#org/org";
import { Device } from "./device.ts";
import { openBrowser } from "./stage.ts";

/** What a page notes while it runs. */
declare const noted: { progress: number[]; opened?: number };

let browser: Browser;
let org: Org;
let device: Device;

beforeAll(async () => {
  [browser, org] = await Promise.all([openBrowser(), startOrg()]);
});
afterAll(async () => {
  await browser.close();
  await org.stop();
});

beforeEach(() => {
  device = new Device(browser, "tablet", org.address);
});
afterEach(() => device.throwAway());

/** Notes how far the first sync is, and when the console opens. */
function noteEvents(): Promise<unknown> {
  return device.page.evaluate(() => {
    const notes: typeof noted = { progress: [] };
    Object.assign(globalThis, { noted: notes });
    const console = KLOR.getCurrentApplication()!;
    console.bind("SYNC_PROGRESS_IMPL", ({ data }: Event<{ currentStep?: number; totalCount?: number }>) => {
      if (data?.totalCount) notes.progress.push(data.currentStep! / data.totalCount);
    });
    console.bind("SYNC_FINISHED_INITIALIZING", () => {
      notes.opened = performance.now();
    });
  });
}

it("fills an empty tablet, and opens at once without a connection from then on", async () => {
  await device.start();
  await device.tapSignIn();
  await device.page.getByLabel("Username").fill("tech@demo.example");
  await device.page.getByLabel("Password").fill("demo");
  await device.tapSignIn();
  await device.isRunning();
  await noteEvents();
  await device.page.waitForFunction(() => noted.opened !== undefined);
  const progress = await device.page.evaluate(() => noted.progress);
  expect(progress.length).toBeGreaterThan(5);
  expect(progress).toEqual(progress.toSorted((first, second) => first - second));
  expect(progress.at(-1)).toBe(1);

  await device.stop();
  await device.start();
  device.container.switches.noNetwork = true;
  await device.page.reload();
  await device.isRunning();
  await noteEvents();
  await device.page.waitForFunction(() => noted.opened !== undefined, undefined, { timeout: 5000 });
});
