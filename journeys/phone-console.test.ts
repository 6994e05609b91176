// takes a minute or more
import type { Locator } from "playwright-core";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { SyncImpl } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-impl";
import { browser, org } from "./demonstration.ts";
import { Device } from "./device.ts";
import { waitingChanges } from "./waiting-changes.ts";

let phone: Device;

beforeEach(async () => {
  phone = new Device(browser, "phone", org.address);
  await phone.start();
});
afterEach(async () => {
  org.switches.mishaps = [];
  await phone.throwAway();
});

const button = (name: string | RegExp): Locator =>
  phone.page.getByRole("button", { name, exact: true }).filter({ visible: true });
const seen = (text: string | RegExp): Locator => phone.page.getByText(text).filter({ visible: true }).first();

/** The application on the screen, and the number of screens below it. */
const place = () =>
  phone.page.evaluate(() => {
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    return `${states.getState()?.app} ${states.getIndex()}`;
  });

/** How many menus, questions and pickers are open. */
const popups = () => phone.page.locator("dialog:modal").count();

/** Runs a sync until it has ended, or asks the technician something. */
function sync(type: "ONECALLSYNC" | "CONFIG"): Promise<void> {
  return phone.page.evaluate((type) => {
    const console = KLOR.getCurrentApplication() as unknown as { getSyncImpl(): SyncImpl };
    return console.getSyncImpl().performSync(type);
  }, type);
}

async function openOrder(key = "a0W000000000003EAA"): Promise<void> {
  await phone.showRecord(key);
  await button("Details").waitFor();
}

it("begins without a connection, and goes on once it is there", async () => {
  await phone.signIn();
  phone.container.switches.noNetwork = true;
  await phone.page.reload();
  await seen("Connection Error").waitFor();
  await phone.pressBack();
  await seen("Connection Error").waitFor(); // it comes back, since nothing else can be done
  const question = () =>
    phone.page.getByRole("alertdialog").evaluateAll(([dialog]) => dialog?.getAttribute("aria-describedby"));
  const first = await question();
  await button("Retry").tap();
  await expect.poll(question).not.toBeOneOf([first, undefined]);
  await phone.setNetwork(true);
  await button("Retry").tap();
  await phone.waitUntilReady();
  expect(await place()).toBe("dpxeventdelivery 0");
});

it("fills itself anew when its first sync was cut off", async () => {
  await phone.signIn();
  await seen(/^\d+ . \d+ completed/).waitFor();
  await phone.page.reload();
  await phone.signIn();
  await phone.waitUntilReady();
  await openOrder();
});

it("closes by the back key what was opened last, and then goes back", async () => {
  await phone.signIn();
  await phone.waitUntilReady();
  const { page } = phone;
  const field = (name: string) => page.getByLabel(name).filter({ visible: true }).first();
  const open: [string, () => Promise<unknown>][] = [
    ["the menu", () => button("Menu").tap()],
    ["the actions", () => button("Actions").tap()],
    ["a question", () => phone.pressBack()],
  ];
  const closes = async (what: string, opening: () => Promise<unknown>) => {
    const before = await place();
    await opening();
    await expect.poll(popups, { message: what }).toBe(1);
    await phone.pressBack();
    await expect.poll(popups, { message: what }).toBe(0);
    expect(await place(), what).toBe(before);
  };
  for (const [what, opening] of open) await closes(what, opening);

  await openOrder();
  await button("Actions").tap();
  await button("Edit work order").tap();
  await button("Save").waitFor();
  await closes("choices", () => field("Priority").tap());
  await closes("a date", () => field("Scheduled Date Time").tap());
  await field("Problem Description").tap();
  const { x, y } = (await button("Update").boundingBox())!;
  for (let taps = 0; taps < 2; taps++) await page.touchscreen.tap(x + 20, y + 20); // "Save" appears in the same place
  await button("Save").waitFor();
  await field("Problem Description").tap();
  await button("Update").waitFor();
  const discard = async (what: string) => {
    await closes(`the question about ${what}`, () => phone.pressBack());
    await phone.pressBack();
    await button("Discard Changes").tap();
  };
  await discard("a text");
  await field("City").fill("Plön");
  await discard("an order");
  await button("Details").waitFor();
  await page.goBack(); // the browser's own back button does the same as the key
  await expect.poll(place).toBe("dpxeventdelivery 0");
});

it("tells how a sync has failed, and goes on as the technician decides", async () => {
  await phone.signIn();
  await phone.waitUntilReady();
  await openOrder();
  const opened = await place();

  org.switches.mishaps = [{ kind: "broken" }];
  await sync("ONECALLSYNC");
  await seen("Synchronization failed").waitFor();
  org.switches.mishaps = [];
  await button("OK").tap();
  await phone.sync();

  await phone.editOrder("WO-00006", "Priority", "High");
  await phone.setNetwork(false);
  await sync("ONECALLSYNC");
  await seen("Connection Error").waitFor();
  await phone.setNetwork(true);
  await button("Retry").tap();
  await expect.poll(() => waitingChanges(phone.page)).toEqual([]); // the sync starts a second after the tap
  await phone.waitUntilSynced();
  expect(await place()).toBe(opened);

  await phone.setNetwork(false);
  await sync("CONFIG");
  await seen("Connection Error").waitFor();
  await phone.pressBack(); // the same as "Cancel"
  await expect.poll(popups).toBe(0);
  await phone.setNetwork(true);
  expect(await place()).toBe(opened);

  await sync("CONFIG"); // replaces the configuration from which the open order is drawn
  await expect.poll(place).toBe("dpxeventdelivery 0");
  await phone.waitUntilSynced();
  await openOrder();
});

it("asks nothing when the connection goes during the sync that each start begins", async () => {
  await phone.signIn();
  await phone.waitUntilReady();
  const { page, container } = phone;
  const isSyncing = () =>
    page.evaluate(() => KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")?.getIsRunning());
  await expect.poll(isSyncing).toBe(false);
  container.switches.networkDelay = 500;
  await page.reload();
  await expect.poll(isSyncing).toBe(true);
  container.switches.noNetwork = true;
  const isOver = async () => (await popups()) > 0 || !(await isSyncing());
  await expect.poll(isOver).toBe(true);
  expect(await popups()).toBe(0);
});

it("cleans up only when nothing typed would go with it, and lets nobody leave meanwhile", async () => {
  await phone.signIn();
  await phone.waitUntilReady();
  const { page, container } = phone;
  const beDue = () =>
    page.evaluate(async () => {
      await com.tarvonel.client.offline.sal.model.utils.Cache.deleteFromDBCache("IS_DATA_PURGE_DUE");
      const sync = (KLOR.getCurrentApplication() as unknown as { getSyncImpl(): SyncImpl }).getSyncImpl();
      sync.getSyncSettingValue = () => 24; // the demonstration's office doesn't ask for it
      await sync.resetScheduledSyncTime({ syncType: "PURGE" });
      sync.getScheduledSyncTime("PURGE")!.setTime(0);
      void sync.triggerScheduledBackgroundSync("PURGE");
    });
  const isStillDue = () =>
    page.evaluate(async () => {
      const { Cache } = com.tarvonel.client.offline.sal.model.utils;
      return (await Cache.readFromDBCache("IS_DATA_PURGE_DUE")) === "true";
    });
  const isPutOff = async () => {
    await beDue();
    await expect.poll(isStillDue).toBe(true);
    await expect.poll(popups).toBe(0); // the question doesn't come as soon as the menu has closed
  };
  await openOrder();
  await button("Actions").tap();
  await button("Edit work order").tap();
  const city = page.getByLabel("City").filter({ visible: true });
  await city.tap(); // waits until the page is there
  await city.fill("Plön");
  await openOrder("a0W000000000006EAA"); // a link on the page does this
  await isPutOff();
  await button("Actions").tap();
  await button("Service report").tap();
  await page.getByRole("heading", { name: "Service report WO-00006" }).waitFor();
  await isPutOff();
  await phone.pressBack();
  await button("Details").waitFor();
  await isPutOff();
  await phone.pressBack();
  await button("Save").waitFor();
  await phone.pressBack();
  await button("Discard Changes").tap();
  await button("Details").waitFor();

  const cleanUp = async () => {
    await beDue();
    await button("Clean Up Now").tap();
    await seen("Purge Data in Progress").waitFor();
  };
  container.switches.networkDelay = 500;
  await cleanUp();
  await phone.setNetwork(false);
  await seen("Connection Error").waitFor();
  await button("Cancel").tap();
  await expect.poll(popups).toBe(0);
  expect(await isStillDue()).toBe(true);

  await phone.setNetwork(true);
  await cleanUp();
  await phone.pressBack();
  expect(await popups()).toBe(1);
  container.switches.networkDelay = 0;
  await expect.poll(popups).toBe(0);
  await expect.poll(isStillDue).toBe(false);
  expect(await place()).toBe("dpxeventdelivery 0");
});

it("says in the menu that the office has changed the same order", async () => {
  await phone.signIn();
  await phone.waitUntilReady();
  await phone.editOrder("WO-00003", "Priority", "High");
  org.happen("somebody else changes WO-00003");
  await openOrder();
  await button("Actions").tap();
  await phone.sync();
  expect(await popups()).toBe(1);
  await phone.pressBack();
  await seen("Resolution Needed").waitFor();
  await button("Menu").tap();
  await button(/Tools.*1 sync conflicts/).tap();
  await expect.poll(place).toBe("toolspages-phone 0");
});
