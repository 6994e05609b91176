import { readdirSync, statSync, truncateSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { AbstractApplication, Event } from "#lib/api";
import type { SyncImpl } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-impl";
import { browser, org } from "./demonstration.ts";
import { Device } from "./device.ts";

/** Values that the page notes while it runs. */
declare const noted: { progress: number[]; opened?: number };

let device: Device;

beforeEach(() => {
  device = new Device(browser, "tablet", org.address);
});
afterEach(() => device.throwAway());

/** Notes the progress of the first sync, and when the console opens. */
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

async function fillDevice(): Promise<void> {
  await device.start();
  await device.signIn();
  await noteEvents();
  await device.page.waitForFunction(() => noted.opened !== undefined);
}

/** Dates, times and numbers as the technician reads them. */
function formats(): Promise<unknown> {
  return device.page.evaluate(() => {
    const user = KLOR.getCurrentApplication<
      AbstractApplication & { getUserInfo(): Record<string, unknown> }
    >()!.getUserInfo();
    return ["DateFormat", "TimeFormat", "DecimalSeparator", "TimezoneOffset"].map((name) => user[name] ?? null);
  });
}

/** Some of a work order's data, and of the configuration. */
function stateOfDevice(): Promise<Record<string, unknown>> {
  return device.page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const first = async (query: string) => (await execQuery({ query }))[0];
    return {
      order: await first("SELECT * FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00003'"),
      logged: await first("SELECT operation, new_values FROM ClientSyncLog"),
      process: await first("SELECT process_name FROM SFProcess WHERE process_unique_id = 'WO_EDIT'"),
      setting: await first("SELECT value FROM MobileDeviceSettings WHERE setting_id = 'GLOB001_GBL025'"),
    };
  });
}

it("puts damaged data aside without losing any of it, and begins anew", async () => {
  await fillDevice();
  const dataFolder = dirname(fileURLToPath(device.container.entrance));
  await device.stop();
  const databases = () => {
    const files = readdirSync(dataFolder, { recursive: true, encoding: "utf8" });
    const paths = files.filter((file) => file.endsWith("klor.db")).map((file) => join(dataFolder, file));
    return paths.toSorted((first, second) => statSync(second).size - statSync(first).size);
  };
  const [filled] = databases();
  const half = Math.floor(statSync(filled!).size / 2);
  truncateSync(filled!, half);

  await device.start();
  const offer = (page: Page) => page.getByRole("button", { name: "Put aside and begin anew" });
  const other = await device.page.context().newPage();
  await other.goto(device.container.entrance);
  await offer(other).waitFor();
  await offer(device.page).click();
  await device.signIn();
  await device.waitUntilReady();
  expect(databases().map((file) => statSync(file).size)).toContain(half);

  // the device has started over and is complete: the same offer, still open in another window, must not reset it again
  await offer(other).click();
  device.page = other;
  await device.waitUntilReady();
  expect(await stateOfDevice()).toMatchObject({ order: { Name: "WO-00003" } });
});

it("fills an empty tablet, and opens at once without a connection from then on", async () => {
  await fillDevice();
  const progress = await device.page.evaluate(() => noted.progress);
  expect(progress.length).toBeGreaterThan(5);
  expect(progress).toEqual(progress.toSorted((first, second) => first - second));
  expect(progress.at(-1)).toBe(1);
  const known = ["M/D/YY", "h:mm A", ".", expect.stringMatching(/^[+-]\d\d:\d\d$/)];
  await expect.poll(formats).toEqual(known);

  await device.stop();
  await device.start();
  device.container.switches.noNetwork = true;
  await device.page.reload();
  await device.waitUntilRunning();
  await noteEvents();
  await device.page.waitForFunction(() => noted.opened !== undefined, undefined, { timeout: 20_000 });
  // the day's work is there before everything else
  await device.page.getByRole("button", { name: "WO-00003" }).first().waitFor();
  await expect.poll(formats).toEqual(known);
  const letters = await device.page.evaluate(() => document.fonts.load("16px 'Public Sans'"));
  expect(letters).not.toHaveLength(0);
});

it("shows the technician what the server has refused", async () => {
  await fillDevice();
  await device.editOrder("WO-00003", "Priority", "Critical");
  org.happen("somebody else changes WO-00003");
  await device.page.evaluate(() => {
    void KLOR.getCurrentApplication<AbstractApplication & { getSyncImpl(): SyncImpl }>()!
      .getSyncImpl()
      .performSync("ONECALLSYNC");
  });
  await device.page.getByText("Sync Conflicts").first().waitFor();
  await device.page.getByText("WO-00003").filter({ visible: true }).first().waitFor();
});

it("takes over a new configuration, and keeps what is not sent yet", async () => {
  await fillDevice();
  await device.editOrder("WO-00003", "City", "Rome");
  const before = await stateOfDevice();
  expect(before["logged"]).toMatchObject({ operation: "update" });
  expect(before["order"]).not.toHaveProperty("ZAVAZ__Gate_Code__c");

  org.happen("the configuration changes");
  org.happen("a technician learns German");
  org.switches.secondSettings = true;
  await device.page.evaluate(async () => {
    const console = KLOR.getCurrentApplication<AbstractApplication & { getSyncImpl(): SyncImpl }>()!;
    const completed = new Promise((resolve) => console.bind("SYNC_COMPLETED_IMPL", resolve));
    void console.getSyncImpl().performSync("CONFIG");
    await completed;
  });
  const after = await stateOfDevice();
  expect(after).toMatchObject({
    ...before,
    process: { process_name: "Arbeitsauftrag ändern" },
    setting: { value: "Tarvonel Event" },
  });
  expect(after["order"]).toHaveProperty("ZAVAZ__Gate_Code__c");
  await device.page.getByRole("button", { name: "Kalender" }).waitFor();
  await device.page.locator("html[lang=de]").waitFor();
});
